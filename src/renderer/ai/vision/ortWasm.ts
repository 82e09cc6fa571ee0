/**
 * Returns the folder that contains the files of the inference runtime. Workers need it from the page, because they
 * can't determine it themselves. Returns null without a page.
 */
export function resolveOrtWasmBaseUrl(page: string | undefined = globalThis.document?.baseURI): string | null {
  const address = page ? URL.parse(page) : null;
  if (!address) return null;
  const isServed = /^https?:$/.test(address.protocol);
  return new URL(isServed ? '/ort-wasm/' : 'ort-wasm/', address).href;
}
