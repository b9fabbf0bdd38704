#pragma once

namespace vesk {

/// Lets an event find the overload of `process` that is made for it:
/// `struct StartTracking : Visitable<StartTracking, CoreEventIn, ICoreEventInHandler>`. `Base` declares
/// `accept`.
template <typename Self, typename Base, typename Handler>
class Visitable : public Base {
 public:
  using Base::Base;
  void accept(Handler& handler) const final { handler.process(static_cast<const Self&>(*this)); }
};

}  // namespace vesk
