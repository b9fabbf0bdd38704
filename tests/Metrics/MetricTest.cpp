/*
 * These tests cover single metrics with their sampling and statistics, the providers that list
 * metrics by name, and the reports that providers and counters write to the log. A metric ignores
 * updates until it is enabled and collects samples only after sampling has been started as well.
 * Reports are checked by reading the log file back from a remembered position. Counters and
 * provider names are shared by the process, so what one test leaves there is visible to the next.
 */
#include <gmock/gmock.h>
#include <stdlib.h>

#include <fstream>
#include <iterator>
#include <string>
#include <thread>

#include "Metrics/MetricProvider.h"
#include "Metrics/StatsCounterSet.h"
#include "Metrics/ValueMetric.h"
#include "support/TemporaryFolder.h"

using namespace qm;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using Integers = ValueMetric<std::int64_t>;

namespace {

/// What has been reported since it was made. The log opens its file once for all tests.
class Reports {
 public:
  // Remembers the length of the log so far, and text() returns what follows it. Make the object
  // before the code that reports.
  Reports() : start_(read().size()) {}
  std::string text() const { return read().substr(start_); }

 private:
  static std::string read() {
    // Static, so the folder stays the same for the whole run, as the log keeps writing to the file
    // it opened first. A log that does not exist yet reads as empty.
    static const vesk::test::TemporaryFolder folder;
    setenv("OSTREL_LOGDIR", folder.c_str(), 1);
    std::ifstream file(folder / "tracker_log.txt");
    return {std::istreambuf_iterator<char>(file), {}};
  }

  const size_t start_;
};

}  // namespace

TEST(ValueMetric, ShowsItsLastValue) {
  Integers frames;
  frames.update(5);
  EXPECT_EQ(frames.toString(), "Disabled");
  EXPECT_THAT(frames.toValue().asHash(), IsEmpty());
  EXPECT_THROW(frames.startSampling(), std::logic_error);
  // The 5 from before was ignored: once enabled, the metric has no value yet and shows 0.
  frames.enable();
  EXPECT_TRUE(frames.toValue().isNull());
  EXPECT_EQ(frames.toString(), "0");
  frames.update(812);
  EXPECT_EQ(frames.toString(), "812");

  ValueMetric<float> rate("fps", 3);
  rate.enable();
  rate.startSampling();
  // The limit of 3 keeps the newest samples, 3.5, 4.5 and 5.5, with a mean of 4.5.
  for (const float value : {1, 2, 3, 4, 5}) rate.update(value + 0.5f);
  // Disabling ends the sampling, and enabling does not resume it. The 90 becomes the value but no
  // sample, while the text still shows the statistics of the three samples kept.
  rate.disable();
  rate.enable();
  rate.update(90);
  EXPECT_EQ(rate.toString(), "90 fps (mean: 4.5, min: 3.5, max: 5.5, over 3 samples)");
  EXPECT_THAT(rate.getSamples().asHash(), IsEmpty());
}

TEST(ValueMetric, ComputesStatistics) {
  // The figures are Python's: statistics.quantiles(samples, n=4, method="inclusive").
  const float samples[] = {7.5, 1.25, 9, -3, 4.5, 2, 8.25, 0.5, 6, 11};
  struct Case {
    std::size_t count;
    double mean, lower, median, upper;
  };
  for (const auto& [count, mean, lower, median, upper] : {
           // Quartiles are interpolated between sorted neighbours. For two samples, 1.25 and 7.5,
           // the lower one lies a quarter of the way: 1.25 + 0.25 * 6.25 = 2.8125. For four it
           // lies at position 0.75, between -3 and 1.25: -3 + 0.75 * 4.25 = 0.1875.
           Case{1, 7.5, 7.5, 7.5, 7.5},
           Case{2, 4.375, 2.8125, 4.375, 5.9375},
           Case{3, 5.916666666666667, 4.375, 7.5, 8.25},
           Case{4, 3.6875, 0.1875, 4.375, 7.875},
           Case{5, 3.85, 1.25, 4.5, 7.5},
           Case{7, 4.214285714285714, 1.625, 4.5, 7.875},
           Case{10, 4.7, 1.4375, 5.25, 8.0625},
       }) {
    ValueMetric<float> metric;
    metric.enable();
    metric.startSampling();
    for (std::size_t i = 0; i < count; ++i) metric.update(samples[i]);
    const vesk::Value found = metric.takeSamples();
    EXPECT_EQ(found.get("sample_size").as<std::size_t>(), count);
    // A mean over 3 or 7 samples has no exact binary form and needs a tolerance. The quartiles are
    // sums of small binary fractions and can be compared exactly.
    EXPECT_NEAR(found.get("mean").as<double>(), mean, 1e-6) << count;
    EXPECT_EQ(found.get("lowerQuartile").as<double>(), lower) << count;
    EXPECT_EQ(found.get("median").as<double>(), median) << count;
    EXPECT_EQ(found.get("upperQuartile").as<double>(), upper) << count;
    // Taking the samples also clears them, so the statistics are gone and a single member is left.
    EXPECT_EQ(metric.getSamples().asHash().size(), 1u);
  }

  Integers integers({}, 2);
  integers.enable();
  integers.startSampling();
  // With a limit of 2 the 7 is pushed out, which sets the truncated flag. Of -1 and -4 the mean
  // and median are -2.5 and the lower quartile is -3.25; as integers they lose their fraction
  // toward zero.
  for (const int value : {7, -1, -4}) integers.update(value);
  const vesk::Value found = integers.getSamples();
  EXPECT_EQ(found.get("mean").as<int>(), -2);
  EXPECT_EQ(found.get("median").as<int>(), -2);
  EXPECT_EQ(found.get("lowerQuartile").as<int>(), -3);
  EXPECT_TRUE(found.get("truncated_sample_size").as<bool>());
}

TEST(MetricProvider, ReportsByName) {
  const Reports reports;
  {
    const auto provider = MetricProvider::Create("core_layer", "Core Layer");
    provider->addMetric<Integers>("frame_id")->enable();
    provider->addMetric<ValueMetric<float>>("b", "fps", 10);
    // A name can be used once in a provider, even if the second metric has another type.
    EXPECT_THROW(provider->addMetric<Integers>("b"), std::invalid_argument);
    provider->addMetric<Integers>("gone");
    provider->removeMetric("gone");
    EXPECT_EQ(provider->getMetric("gone"), nullptr);
    EXPECT_THAT(MetricProvider::GetNames(), ElementsAre("core_layer"));
    MetricProvider::Get("core_layer")->Report();
  }
  // The list of providers does not keep them alive: with the last owner gone at the end of the
  // block, the name is gone too.
  EXPECT_EQ(MetricProvider::Get("core_layer"), nullptr);
  // Metrics are reported in order of name, not of adding, and a disabled one is listed too.
  EXPECT_THAT(reports.text(), testing::ContainsRegex(
                                  "qm::MetricProvider::Report.*Core Layer Report:\n.* - b : Disabled\n.* - "
                                  "frame_id : 0\n"));
}

/// As when a new model takes over from an old one.
TEST(MetricProvider, StaysListedWhenItsPredecessorGoes) {
  auto old = MetricProvider::Create("evaluator");
  const auto next = MetricProvider::Create("evaluator");
  // While both live, the older one answers to the name. When it goes, it must take only its own
  // entry along and not that of its successor.
  EXPECT_EQ(MetricProvider::Get("evaluator"), old);
  old.reset();
  EXPECT_EQ(MetricProvider::Get("evaluator"), next);
  EXPECT_THAT(MetricProvider::GetNames(), ElementsAre("evaluator"));
}

TEST(StatsCounterSet, ReportsByName) {
  auto& set = vesk::StatsCounterSet::instance();
  // The largest value shows that the counter is printed as unsigned with all its digits. It is
  // also set before A, though the report lists A first.
  set.counter("b") = UINT64_MAX;
  set.counter("A") = 1;
  const Reports reports;
  set.logStats();
  EXPECT_THAT(reports.text(),
              testing::ContainsRegex("Counter Report:\n.* - A : 1\n.* - b : 18446744073709551615\n"));
}

// One thread keeps creating, filling and dropping a provider while the other reports. The result
// matters less than that nothing crashes or hangs.
TEST(Diagnostics, ReportWhileOthersMeasure) {
  const Reports reports;
  std::atomic<bool> done = false;
  std::thread component([&done] {
    while (!done) {
      const auto provider = MetricProvider::Create("evaluator");
      const auto metric = provider->addMetric<ValueMetric<float>>("duration", "ms", 10);
      metric->enable();
      metric->startSampling();
      // Twice as many updates as the limit of 10, so old samples are being replaced while a report
      // may read them.
      for (int i = 0; i < 20; ++i) {
        metric->update(static_cast<float>(i));
        ++vesk::StatsCounterSet::instance().counter("frame " + std::to_string(i));
      }
    }
  });
  for (int i = 0; i < 50; ++i) {
    // A provider can vanish between the listing of its name and the lookup, hence the null check.
    // The pointer returned keeps it alive during its report.
    for (const std::string& name : MetricProvider::GetNames())
      if (const auto provider = MetricProvider::Get(name)) provider->Report();
    vesk::StatsCounterSet::instance().logStats();
  }
  // Has to come before the join, since the thread loops until it sees the flag.
  done = true;
  component.join();
  EXPECT_THAT(reports.text(), HasSubstr("Counter Report:"));
}
