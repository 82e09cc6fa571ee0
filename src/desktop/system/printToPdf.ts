/*
 * Prints the page of a session and returns the PDF as bytes. Sizes are converted from millimetres
 * to the inches that the protocol expects. The browser answers with a stream handle, which is read
 * piece by piece and then closed, so a large PDF never has to fit into one protocol message.
 */
import type { PdfOptions } from '../contract.ts';
import type { Session } from '../protocol.ts';

const MILLIMETRES_PER_INCH = 25.4;
const A4 = { width: 210, height: 297 };

/** Returns a PDF of a page's content. */
export async function printToPdf(session: Session, options: PdfOptions = {}): Promise<Uint8Array> {
  const { paper = A4, margins, ...plain } = options;
  const { stream } = await session.send('Page.printToPDF', {
    landscape: plain.landscape,
    printBackground: plain.printBackground,
    scale: plain.scale,
    pageRanges: plain.pageRanges,
    preferCSSPageSize: plain.preferCssPageSize,
    paperWidth: inches(paper.width),
    paperHeight: inches(paper.height),
    marginTop: inches(margins?.top),
    marginRight: inches(margins?.right),
    marginBottom: inches(margins?.bottom),
    marginLeft: inches(margins?.left),
    transferMode: 'ReturnAsStream',
  });
  return readStream(session, String(stream));
}

/**
 * A4's width of 210 becomes about 8.27. An omitted margin stays undefined instead of becoming NaN.
 */
function inches(millimetres: number | undefined) {
  return millimetres === undefined ? undefined : millimetres / MILLIMETRES_PER_INCH;
}

async function readStream(session: Session, handle: string): Promise<Uint8Array> {
  const pieces: Buffer[] = [];
  for (let ended = false; !ended; ) {
    // Without an offset, each read continues where the last one ended.
    const { data, base64Encoded, eof } = await session.send('IO.read', { handle });
    // The piece that reports the end may still carry data, so it is kept before the loop stops.
    pieces.push(Buffer.from(data, base64Encoded ? 'base64' : 'utf8'));
    ended = eof;
  }
  await session.send('IO.close', { handle });
  return Buffer.concat(pieces);
}
