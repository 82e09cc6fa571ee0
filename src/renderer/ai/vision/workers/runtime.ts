/**
 * The inference runtime. It is loaded with the first model, and only in workers, because a model would block the
 * window.
 */
import type { InferenceSession } from 'onnxruntime-web/wasm';

export type Runtime = typeof import('onnxruntime-web/wasm');

/** More threads hardly make it faster, and slow down other programs. */
const THREADS = Math.min(4, Math.max(1, Math.floor(navigator.hardwareConcurrency / 2)));

export async function loadRuntime(wasmBasePath: string): Promise<Runtime> {
  const runtime = await import('onnxruntime-web/wasm');
  runtime.env.wasm.wasmPaths = wasmBasePath;
  runtime.env.wasm.numThreads = crossOriginIsolated ? THREADS : 1;
  return runtime;
}

/** `model` is the address of the model. */
export function createModelSession(
  { InferenceSession }: Runtime,
  model: string,
  options: InferenceSession.SessionOptions = {},
): Promise<InferenceSession> {
  return InferenceSession.create(model, { executionProviders: ['wasm'], logSeverityLevel: 3, ...options });
}
