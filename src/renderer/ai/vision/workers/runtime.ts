/** The inference runtime, loaded with the first model. Only workers use it, since a model would block the window. */
import type { InferenceSession } from 'onnxruntime-web/wasm';

export type Runtime = typeof import('onnxruntime-web/wasm');

/** More threads hardly help, and slow everything down on a busy computer. */
const THREADS = Math.min(4, Math.max(1, Math.floor(navigator.hardwareConcurrency / 2)));

export async function loadRuntime(wasmBasePath: string): Promise<Runtime> {
  const runtime = await import('onnxruntime-web/wasm');
  runtime.env.wasm.wasmPaths = wasmBasePath;
  runtime.env.wasm.numThreads = crossOriginIsolated ? THREADS : 1;
  return runtime;
}

/** `model` is an address. */
export function createModelSession(
  { InferenceSession }: Runtime,
  model: string,
  options: InferenceSession.SessionOptions = {},
): Promise<InferenceSession> {
  return InferenceSession.create(model, { executionProviders: ['wasm'], logSeverityLevel: 3, ...options });
}
