#!/usr/bin/env node
// Runs random models of one node, and networks layer by layer, with LiteRT and with our interpreter, and tells where
// they differ.
//
//   npm install --prefix /tmp/litert --legacy-peer-deps @litertjs/core @tensorflow/tfjs-tflite
//   ninja -C build reference_models
//   tests/interpreter/reference/compare.mjs [OPERATOR|networks|all] [COUNT] [FIRST SEED]
//   tests/interpreter/reference/compare.mjs NETWORK.tflite...
//
// LITERT and BUILD name other folders than /tmp/litert and build. With RECORD=1, a few short answers of LiteRT are
// kept in Recorded.txt, which the tests read; with KEEP=1, the models stay.
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import path from 'node:path';
import vm from 'node:vm';

const source = path.resolve(import.meta.dirname, '../../..');
const program = path.resolve(source, process.env.BUILD ?? 'build', 'tests/interpreter/reference/reference_models');
const [operator = 'all', count = '20', first = '0'] = process.argv.slice(2);

/// What the library writes to the console. A run that fails says so nowhere else.
const complaints = [];

/// The library is made for browsers: it looks for a worker's functions.
async function load() {
  const root = path.join(process.env.LITERT ?? '/tmp/litert', 'node_modules/@litertjs/core');
  globalThis.self = globalThis;
  globalThis.require = createRequire(import.meta.url);
  globalThis.__dirname = path.join(root, 'wasm');
  globalThis.__filename = path.join(root, 'wasm/worker.js');
  globalThis.importScripts = (file) => vm.runInThisContext(readFileSync(file, 'utf8'), { filename: file });
  console.info = () => {};
  console.warn = console.error = (...words) => complaints.push(words.join(' '));
  const library = await import(path.join(root, 'dist/index.js'));
  library.unloadLiteRt();  // after a crash
  await library.loadLiteRt(path.join(root, 'wasm/'));
  return library;
}

/// LiteRT for browsers refuses what recurrent operators remember. An older build of the same library computes them.
const isRecurrent = (name) => /LSTM|RNN|SVDF/.test(name);
async function loadOlder() {
  const root = path.join(process.env.LITERT ?? '/tmp/litert', 'node_modules/@tensorflow/tfjs-tflite/wasm');
  const print = (text) => complaints.push(text);
  const make = createRequire(import.meta.url)(path.join(root, 'tflite_web_api_cc_simd.js'));
  return make({ wasmBinary: readFileSync(path.join(root, 'tflite_web_api_cc_simd.wasm')), print, printErr: print });
}

/// The answer of the second run, which goes on from the first.
function runTwice(library, file) {
  complaints.length = 0;
  const model = readFileSync(`${file}.tflite`);
  const address = library._malloc(model.length);
  library.HEAPU8.set(model, address);
  const options = { numThreads: 1, enableProfiling: false, maxProfilingBufferEntries: 1024 };
  const created = library.TFLiteWebModelRunner.CreateFromBufferAndOptions(address, model.length, options);
  if (!created.ok()) throw complaints[0] ?? created.errorMessage();
  const runner = created.value();
  const list = (vector) => Array.from({ length: vector.size() }, (_, i) => vector.get(i));
  for (const [i, input] of list(runner.GetInputs()).entries()) {
    const { buffer, byteOffset, byteLength } = input.data();
    new Uint8Array(buffer, byteOffset, byteLength).set(readFileSync(`${file}.in${i}`));
  }
  for (let i = 0; i < 2; ++i) if (!runner.Infer()) throw complaints[0] ?? 'it does not run';
  const answers = list(runner.GetOutputs()).map((output) => Array.from(output.data(), shorten).join(' '));
  runner.delete();
  library._free(address);
  return answers.join(' | ');
}

const shorten = (number) => String(Number(number.toPrecision(Number.isInteger(number) ? 17 : 7)));
const arrays = { float32: Float32Array, int32: Int32Array, uint8: Uint8Array };

/// The layers of a network are kept as they are, one after the other.
const isNetwork = (name) => name.startsWith('NETWORK_');
const bytesOf = (numbers) => Buffer.from(numbers.buffer, numbers.byteOffset, numbers.byteLength);

/// `content(details, i)` gives the bytes of an input.
async function run({ loadAndCompile, Tensor }, file, keep, content = (_, i) => readFileSync(`${file}.in${i}`)) {
  complaints.length = 0;
  const model = await loadAndCompile(new Uint8Array(readFileSync(`${file}.tflite`)), { accelerator: 'wasm' });
  const inputs = model.getInputDetails().map((details, i) => {
    const bytes = new Uint8Array(content(details, i));
    return new Tensor(new arrays[details.dtype](bytes.buffer), [...details.shape]);
  });
  const outputs = await model.run(inputs);
  const errors = complaints.filter((text) => text.startsWith('ERROR'));
  const answers = [];
  for (const output of outputs) answers.push(keep(await output.data()));
  for (const used of [...inputs, ...outputs, model]) used.delete();
  if (errors.length > 0) throw errors[0];
  return answers;
}
const inWords = async (library, file) =>
  (await run(library, file, (numbers) => Array.from(numbers, shorten).join(' '))).join(' | ');
const inBytes = async (library, file, content) =>
  Buffer.concat(await run(library, file, (numbers) => Buffer.from(bytesOf(numbers)), content));

const folder = mkdtempSync(path.join(tmpdir(), 'models-'));
if (operator.endsWith('.tflite')) {
  const library = await load();
  for (const network of process.argv.slice(2)) {
    const file = path.join(folder, path.basename(network, '.tflite'));
    let seed = 1;
    const next = () => (seed = (seed * 48271) % 2147483647) / 2147483647;
    const fill = ({ dtype, shape }, i) => {
      const content = new arrays[dtype]([...shape].reduce((a, b) => a * b, 1));
      const bytes = Buffer.from(content.map(() => (dtype === 'float32' ? next() : 256 * next())).buffer);
      writeFileSync(`${file}.in${i}`, bytes);
      return bytes;
    };
    process.stdout.write(`${path.basename(network)}: `);
    try {
      execFileSync(program, ['expose', network, file], { stdio: 'inherit' });
      writeFileSync(`${file}.out`, await inBytes(library, file, fill));
      execFileSync(program, ['layers', network, file], { stdio: 'inherit' });
    } catch (error) {
      if (!error.status) console.log(`LiteRT refuses it: ${String(error).split('\n')[0]}`);
      process.exitCode = 1;
    }
  }
  rmSync(folder, { recursive: true });
  process.exit();
}
const call = (command) => {
  try {
    execFileSync(program, [command, folder, operator, first, count], { stdio: 'inherit' });
  } catch {
    process.exitCode = 1;
  }
};
call('write');
const older = operator === 'all' || isRecurrent(operator) ? await loadOlder() : null;
let library = await load();
for (const name of readdirSync(folder).filter((name) => name.endsWith('.tflite'))) {
  const file = path.join(folder, name.slice(0, -'.tflite'.length));
  try {
    const answer = isNetwork(name) ? inBytes(library, file) : isRecurrent(name) ? runTwice(older, file) : inWords(library, file);
    writeFileSync(`${file}.out`, await answer);
  } catch (error) {
    console.log(`${path.basename(file)}: LiteRT refuses it: ${String(error).split('\n')[0]}`);
    if (error instanceof WebAssembly.RuntimeError) library = await load();
  }
}
call('compare');
if (process.env.RECORD) call('record');
if (process.env.KEEP) console.log(folder);
else rmSync(folder, { recursive: true });
