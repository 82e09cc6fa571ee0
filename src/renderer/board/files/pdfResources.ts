/** What some PDFs take for granted: character maps, mostly of Korean and its neighbors, standard fonts, and decoders. */
const addresses = import.meta.glob<string>(
  '../../../../node_modules/pdfjs-dist/{cmaps/*.bcmap,standard_fonts/*.{pfb,ttf},wasm/*.wasm}',
  { query: '?url&no-inline', import: 'default', eager: true },
);
const byName = new Map(Object.entries(addresses).map(([path, address]) => [path.split('/').at(-1), address]));

/** The renderer makes one for each document and asks it for files by their names. */
export class PdfResources {
  async fetch({ filename }: { filename: string }): Promise<Uint8Array> {
    const address = byName.get(filename);
    const answer = address ? await fetch(address) : null;
    if (!answer?.ok) throw new Error(`pdf_resource_missing: ${filename}`);
    return new Uint8Array(await answer.arrayBuffer());
  }
}
