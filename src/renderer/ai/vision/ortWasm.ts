/**
 * The folder with the files of the inference runtime, for workers. Returns null without a page, since workers can't find
 * the folder themselves.
 */
export function resolveOrtWasmBaseUrl(page: string | undefined = globalThis.document?.baseURI): string | null {
  const address = page ? URL.parse(page) : null;
  if (!address) return null;
  const isServed = /^https?:$/.test(address.protocol);
  return new URL(isServed ? '/ort-wasm/' : 'ort-wasm/', address).href;
}
