/**
 * Imports a presentation with photos, compared with only encoding them. Then saves the slides as a PDF, compared with the
 * browser printing the same content as plain HTML.
 */
import { rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import sharp from 'sharp';
import { locateBrowser } from '../src/desktop/browser/locateBrowser.ts';
import { deckBytes, paragraphXml, shapeXml } from '../src/renderer/documents/presentation/testDecks.ts';
import { dropFiles } from '../tests/support/pageActions.ts';
import { type Measured, median, timed } from './table.ts';
import { LONG_TIMEOUT, startWatchedProgram } from './watchedProgram.ts';

/**
 * Also sets the range of `makePhoto`: it puts `5 * index` into the red channel, so the last photo
 * (index 47) gets 235, which still fits below 255.
 */
const SLIDES = 48;
const LINES = 8;
const ROUNDS = 3;
/**
 * The picture starts at x 4,800,000, to the right of the text box in `deckOf`, which ends at
 * 457,200 + 4,000,000 = 4,457,200. `rId2` must match the key in the `rels` of `deckOf`, or the
 * picture points to nothing. The rounded shape has its counterpart in the `border-radius` of
 * `htmlOf`.
 */
const PHOTO =
  '<p:pic><p:nvPicPr><p:cNvPr id="4" name="Photo"/><p:cNvPicPr/><p:nvPr/></p:nvPicPr><p:blipFill><a:blip r:embed="rId2"/><a:stretch><a:fillRect/></a:stretch></p:blipFill><p:spPr><a:xfrm><a:off x="4800000" y="1600200"/><a:ext cx="3900000" cy="2600000"/></a:xfrm><a:prstGeom prst="roundRect"/></p:spPr></p:pic>';

/**
 * The photos are made before the program starts, so creating them is in none of the times. The
 * import is measured once, the PDF in several rounds.
 */
export async function measureSlidePdfs(): Promise<Measured[]> {
  const photos = await Promise.all(Array.from({ length: SLIDES }, (_, index) => makePhoto(index)));
  const { program, page, folder } = await startWatchedProgram();
  const browser = await chromium.launch({ executablePath: locateBrowser() });
  try {
    const deck = join(folder, 'photos.pptx');
    await writeFile(deck, deckOf(photos));
    await dropFiles(page, [deck], { x: 700, y: 450 });
    const card = page.locator('.react-flow__node').filter({ hasText: 'photos' });
    const make = page.getByRole('button', { name: '슬라이드로 만들기' });
    await make.waitFor(LONG_TIMEOUT);
    // The clock runs from the click until the card shows an image. A timeout of 0 turns off
    // Playwright's own limit, so a slow import gives a high number instead of an error.
    const imported = await timed(async () => {
      await make.click(LONG_TIMEOUT);
      await card.locator('img').waitFor({ timeout: 0 });
    });
    // The baseline encodes the photos one after another and throws the results away.
    const encoded = await timed(async () => {
      for (const photo of photos) await sharp(photo).webp({ quality: 90 }).toBuffer();
    });
    await card.dblclick({ force: true });
    // Waits until the stage is no longer busy, so that opening the slides isn't counted in the
    // first PDF.
    await page.locator('[data-slide-stage][aria-busy="false"]').waitFor(LONG_TIMEOUT);

    const file = join(folder, 'photos.pdf');
    const times = { ours: [] as number[], bare: [] as number[] };
    let bytes = 0;
    let bareBytes = 0;
    // Each round measures both sides one after the other, so a computer that slows down over time
    // affects both.
    for (let round = 0; round < ROUNDS; round += 1) {
      program.dialogs.answer('save', file);
      // The observer has to be requested before the click and awaited after it. Started later, it
      // could miss the dialog that starts the clock.
      const saved = timeUntilSaved(page);
      await page.getByRole('button', { name: 'PDF로 저장' }).click(LONG_TIMEOUT);
      times.ours.push(await saved);
      // The size has to be read before the file is removed. Because of the removal, `stat` fails
      // in the next round if nothing was saved, instead of reading the old file. The report gets
      // the size from the last round.
      bytes = (await stat(file)).size;
      await rm(file);
      times.bare.push(
        await timed(async () => {
          // Opening and closing the tab counts towards the baseline, as does loading the HTML.
          const plain = await browser.newPage();
          await plain.setContent(htmlOf(photos), { timeout: 0 });
          bareBytes = (await plain.pdf({ printBackground: true, landscape: true })).length;
          await plain.close();
        }),
      );
    }
    const what = `PDF of ${SLIDES} slides`;
    return [
      { what: `import of ${SLIDES} slides with photos`, ours: imported, bare: encoded, unit: 'ms', goal: 4 },
      { what, ours: median(times.ours), bare: median(times.bare), unit: 'ms', goal: 2 },
      { what: 'size of the file', ours: bytes / 1024 ** 2, bare: bareBytes / 1024 ** 2, unit: 'MB', goal: 1.5 },
    ];
  } finally {
    await browser.close();
    // Quitting would wait until all photos are uploaded.
    await program.kill();
  }
}

/**
 * Measures inside the page. The automation receives a copy of everything that the page sends, so it notices the end
 * seconds later.
 */
function timeUntilSaved(page: Page): Promise<number> {
  // The function runs in the page and can't see variables of this module, so the text to look for
  // is passed as an argument.
  return page.evaluate(
    (saved) =>
      new Promise<number>((resolve) => {
        // 0 means that no dialog has been seen yet. Until then, messages are ignored.
        let start = 0;
        const observer = new MutationObserver((changes) => {
          // `||=` keeps the time of the first change at which a dialog is present. The result
          // therefore counts from the dialog, not from the click.
          if (document.querySelector('[role=dialog]')) start ||= performance.now();
          // The message of the previous round may still be there, so only a new one counts.
          const added = changes.flatMap(({ addedNodes }) => [...addedNodes]);
          if (!start || !added.some((node) => node.textContent?.includes(saved))) return;
          observer.disconnect();
          resolve(performance.now() - start);
        });
        // Only added and removed elements are observed. A message counts when its element is
        // inserted, not when the text of an existing element changes.
        observer.observe(document.body, { childList: true, subtree: true });
      }),
    'PDF를 저장했어요.',
  );
}

/**
 * Different red values make each photo a different file, so no two slides share an image.
 */
async function makePhoto(index: number): Promise<Buffer> {
  const noise = { type: 'gaussian', mean: 128, sigma: 60 } as const;
  const background = { r: 5 * index, g: 120, b: 100 };
  const shapes = await sharp({ create: { width: 100, height: 67, channels: 3, background, noise } })
    .png()
    .toBuffer();
  // Enlarging 100 × 67 pixels of noise to 1500 × 1000 turns each pixel into a soft patch about 15
  // pixels wide, which compresses more like a photo than fine noise would.
  return sharp(shapes).resize(1500, 1000).jpeg({ quality: 88 }).toBuffer();
}

/**
 * The titles and lines are used by both `deckOf` and `htmlOf`, so that both PDFs contain the same
 * text. Change them here, not in one of the two.
 */
const titleOf = (index: number) => `거실 제안 ${index + 1}`;
const lineOf = (index: number) => `Oak floor, plank ${index + 1}, 마루 바닥재와 벽지`;

/**
 * Each photo is stored once under `parts` and reached through the relationship of its slide. Slide
 * 0 refers to `../media/photo0.jpeg`, which is the part `ppt/media/photo0.jpeg`, so both names
 * have to change together.
 */
function deckOf(photos: readonly Buffer[]): Uint8Array {
  const lines = Array.from({ length: LINES }, (_, index) => paragraphXml(lineOf(index), { run: 'sz="1600"' }));
  return deckBytes({
    slides: photos.map((_, index) => ({
      elements: [
        shapeXml({ id: 2, place: [457_200, 274_638, 8_229_600, 1_143_000], text: paragraphXml(titleOf(index)) }),
        shapeXml({ id: 3, place: [457_200, 1_600_200, 4_000_000, 4_000_000], text: lines.join('') }),
        PHOTO,
      ].join(''),
      rels: { rId2: ['image', `../media/photo${index}.jpeg`] },
    })),
    parts: Object.fromEntries(photos.map((photo, index) => [`ppt/media/photo${index}.jpeg`, photo])),
  });
}

/**
 * The photos are embedded as data URLs, so the page loads nothing from disk or network. The page
 * break after each section gives one slide per page, as long as its content fits.
 */
function htmlOf(photos: readonly Buffer[]): string {
  const lines = Array.from({ length: LINES }, (_, index) => `<p>${lineOf(index)}</p>`).join('');
  const pages = photos.map(
    (photo, index) =>
      `<section><h1>${titleOf(index)}</h1><img src="data:image/jpeg;base64,${photo.toString('base64')}">${lines}</section>`,
  );
  return `<style>section{break-after:page}img{float:right;width:400px;border-radius:40px}</style>${pages.join('')}`;
}
