/**
 * Resources that some PDFs don't embed: character maps, mostly for Korean, Chinese and Japanese, standard fonts, and
 * image decoders.
 */
const addresses = import.meta.glob<string>(
  '../../../../node_modules/pdfjs-dist/{cmaps/*.bcmap,standard_fonts/*.{pfb,ttf},wasm/*.wasm}',
  { query: '?url&no-inline', import: 'default', eager: true },
);
const byName = new Map(Object.entries(addresses).map(([path, address]) => [path.split('/').at(-1), address]));

/** The PDF library creates an instance for each document and requests files by name. */
export class PdfResources {
  async fetch({ filename }: { filename: string }): Promise<Uint8Array> {
    const address = byName.get(filename);
    const answer = address ? await fetch(address) : null;
    if (!answer?.ok) throw new Error(`pdf_resource_missing: ${filename}`);
    return new Uint8Array(await answer.arrayBuffer());
  }
}
