import { expect, test, vi } from 'vitest';
import { seededRandom } from '../../../../tests/support/seededRandom.ts';
import { transformDrawingOverlayForPageSetup } from '../../../shared/drawing/pageSetupTransform.ts';
import { codeOf } from '../../../shared/errors/codedError.ts';
import { importPresentation } from './importPresentation.ts';
import { deckBytes, deckParts, paragraphXml, shapeXml, zipParts } from './testDecks.ts';
import { exerciseDeck, mutateDeck } from './testMutations.ts';
import { frameXml, PNG, richDeckParts, tableXml } from './testRichDeck.ts';

test('converts a presentation to pages, pictures and a list of omissions', async () => {
  const onProgress = vi.fn();
  const parts = richDeckParts();
  // A transition without an effect only sets the time.
  const film = '<p:transition spd="slow"></p:transition><p:timing/>';
  const slide = String(parts['ppt/slides/slide2.xml']).replace('</p:sld>', `${film}</p:sld>`);
  const imported = await importPresentation(zipParts({ ...parts, 'ppt/slides/slide2.xml': slide }), { onProgress });
  expect(imported.pages.map(({ width, height, backgroundColor }) => [width, height, backgroundColor])).toEqual([
    [1920, 1440, '#E7E6E6'],
    [1920, 1440, '#FFFFFF'],
  ]);
  expect([...imported.pictures]).toEqual([['ppt/media/image1.png', PNG]]);
  expect(imported.omissions).toEqual([{ slide: 2, kind: 'animation', name: undefined }]);
  expect(onProgress.mock.calls).toEqual([
    [1, 2],
    [2, 2],
  ]);
});

test('removes the orientation of photos, whose shapes are rotated instead', async () => {
  const photo = (exif: string) => {
    const segments = ['\xff\xe0\0\x08JFIF\0\0', `\xff\xe1\0\x10${exif}MM\0*\0\0\0\x08`, '\xff\xda and the pixels'];
    return Uint8Array.from(`\xff\xd8${segments.join('')}`, (letter) => letter.charCodeAt(0));
  };
  const parts = { ...richDeckParts(), 'ppt/media/image1.png': photo('Exif\0\0') };
  const { pictures } = await importPresentation(zipParts(parts));
  expect([...pictures.values()]).toEqual([photo('\0'.repeat(6))]);
});

test('lists a table that is too large for a page', async () => {
  const table = `<a:tbl><a:tblGrid>${'<a:gridCol w="9"/>'.repeat(51)}</a:tblGrid><a:tr h="9"><a:tc/></a:tr></a:tbl>`;
  const elements = `<p:graphicFrame><p:nvGraphicFramePr><p:cNvPr id="2" name="Prices"/></p:nvGraphicFramePr><a:graphic><a:graphicData uri="http://schemas.openxmlformats.org/drawingml/2006/table">${table}</a:graphicData></a:graphic></p:graphicFrame>`;
  const { omissions } = await importPresentation(deckBytes({ slides: [{ elements }] }));
  expect(omissions).toEqual([{ slide: 1, kind: 'table', name: 'Prices' }]);
});

test('lists turned texts and picture bullets in tables', async () => {
  const table = tableXml([['Oak'], ['']])
    .replaceAll('<a:tcPr/>', '<a:tcPr vert="vert270"/>')
    .replaceAll('<a:p>', '<a:p><a:pPr><a:buBlip><a:blip r:embed="rId9"/></a:buBlip></a:pPr>');
  const { omissions } = await importPresentation(deckBytes({ slides: [{ elements: frameXml('table', table) }] }));
  expect(omissions.map(({ kind }) => kind)).toEqual(['bulletImage', 'turnedText']);
});

test('lists a picture that is only linked', async () => {
  const elements =
    '<p:pic><p:nvPicPr><p:cNvPr id="2" name="Photo"/></p:nvPicPr><p:blipFill><a:blip r:link="rId9"/></p:blipFill><p:spPr/></p:pic>';
  const { omissions } = await importPresentation(deckBytes({ slides: [{ elements }] }));
  expect(omissions).toEqual([{ slide: 1, kind: 'picture', name: 'Photo' }]);
});

test('counts a picture that pages do not support once', async () => {
  const picture = (name: string) =>
    `<p:pic><p:nvPicPr><p:cNvPr id="2" name="${name}"/></p:nvPicPr><p:blipFill><a:blip r:embed="rId7"/></p:blipFill><p:spPr/></p:pic>`;
  const slide = { elements: picture('A') + picture('A'), rels: { rId7: ['image', '../media/a.wmf'] } } as const;
  const parts = { 'ppt/media/a.wmf': Uint8Array.of(0xd7, 0xcd, 0xc6, 0x9a) };
  const { pages, omissions } = await importPresentation(deckBytes({ slides: [slide], parts }));
  expect(pages[0]?.objects).toEqual([]);
  expect(omissions).toEqual(Array(2).fill({ slide: 1, kind: 'pictureFormat' }));
});

test.each([
  ['a text', '<a:r><a:t>Ask for the price</a:t></a:r>', ['notes']],
  ['only the slide number', '<a:fld type="slidenum"><a:t>3</a:t></a:fld><a:r><a:t> </a:t></a:r>', []],
])('speaker notes with %s', async (_case, text, kinds) => {
  const rels = { rId7: ['notesSlide', '../notesSlides/notesSlide1.xml'] } as const;
  const parts = { 'ppt/notesSlides/notesSlide1.xml': `<p:notes>${text}</p:notes>` };
  const { omissions } = await importPresentation(deckBytes({ slides: [{ rels }], parts }));
  expect(omissions.map(({ kind }) => kind)).toEqual(kinds);
});

test.each([
  ['old', 'comment1', '<p:cmLst><p:cm authorId="0" idx="1"><p:text>Other tile</p:text></p:cm></p:cmLst>', ['comment']],
  ['threaded', 'modernComment_100_0', '<p188:cmLst><p188:cm id="{1}"/></p188:cmLst>', ['comment']],
  ['no', 'comment1', '<p:cmLst/>', []],
])('lists %s comments', async (_case, name, xml, kinds) => {
  const rels = { rId7: ['comments', `../comments/${name}.xml`] } as const;
  const parts = { [`ppt/comments/${name}.xml`]: xml };
  const { omissions } = await importPresentation(deckBytes({ slides: [{ rels }], parts }));
  expect(omissions.map(({ kind }) => kind)).toEqual(kinds);
});

test('imports pages that fit another page size, also shapes without an outline', async () => {
  const { pages } = await importPresentation(zipParts(richDeckParts()));
  for (const { objects, frame, width, height } of pages) {
    const overlay = { objects, background: frame };
    const fitted = transformDrawingOverlayForPageSetup(overlay, { width, height }, { width: 960, height: 720 });
    expect(fitted.objects).toHaveLength(objects.length);
  }
});

test('skips a damaged slide', async () => {
  const elements = shapeXml({ place: [0, 0, 9, 9], text: paragraphXml('a') });
  const parts = {
    ...deckParts({ slides: [{ elements }, {}, { elements }] }),
    'ppt/slides/slide2.xml': '<p:sld><p:cSld>',
  };
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const { pages, omissions } = await importPresentation(zipParts(parts));
  expect([pages.length, omissions]).toEqual([2, [{ slide: 2, kind: 'slide' }]]);
  expect(warn).toHaveBeenCalledOnce();
});

test('can be aborted', async () => {
  const stop = new AbortController();
  const onProgress = () => stop.abort();
  await expect(
    importPresentation(deckBytes({ slides: [{}, {}] }), { onProgress, signal: stop.signal }),
  ).rejects.toThrow('abort');
});

test.each([
  ['no ZIP file', new Uint8Array(100), 'office_file_damaged'],
  ['a ZIP file without a presentation', zipParts({ 'a.xml': '<a/>' }), 'office_file_damaged'],
])('refuses %s', async (_name, bytes, code) => {
  const error = await importPresentation(bytes).catch((reason: unknown) => reason);
  expect(error).toBeInstanceOf(Error);
  expect(codeOf(error)).toBe(code);
});

test('randomly damaged presentations never cause unexpected errors', async () => {
  const parts = richDeckParts();
  const outcomes = new Set<string>();
  for (let number = 0; number < 150; number++) {
    outcomes.add(await exerciseDeck(mutateDeck(parts, seededRandom(`test.${number}`))));
  }
  expect(outcomes).toEqual(new Set(['refused', 'partial', 'whole']));
});
