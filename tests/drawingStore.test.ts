/** Stores drawing documents through the channels of the real program: saving, importing, killing and reopening. */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';
import { beforeAll, expect, test } from 'vitest';
import { type LocalCloud, signUp } from './support/program.ts';
import { makeSharedFolder, openCloud, openProgram } from './support/screens.ts';

const documentSpace = { kind: 'personal' };
const overlay = (text: string) => ({ schemaVersion: 1, objects: [{ type: 'i-text', text, left: 5, top: 5 }] });

let cloud: LocalCloud;
let folder: string;
beforeAll(async () => {
  folder = await makeSharedFolder();
  cloud = await openCloud();
});

test('keeps a slide when the program is killed, and shows its preview in windows', async () => {
  const [program] = await openProgram({ cloud });
  await signUp(program, { email: 'slides@example.com', password: 'correct horse 1' });
  const plan = await sharp({ create: { width: 1600, height: 900, channels: 3, background: '#a9794b' } })
    .png()
    .toBuffer();
  const previewDataUrl = `data:image/png;base64,${plan.toString('base64')}`;
  const created = await program.invoke('drawing-document:create', { documentSpace, title: '평면도', previewDataUrl });
  if (!created.ok) throw new Error(created.error);
  const { id, previewUrl } = created.document;

  const page = await program.page('main');
  const width = await page.evaluate(async (address) => {
    const image = new Image();
    image.src = address;
    await image.decode();
    return image.naturalWidth;
  }, previewUrl ?? '');
  expect(width).toBe(512);

  const file = join(folder, 'stamp.png');
  await writeFile(file, plan);
  program.dialogs.answer('open', []);
  const media = { documentSpace, id, expectedRevision: 1 };
  expect(await program.invoke('drawing-document:import-overlay-media', media)).toEqual({ ok: true, canceled: true });
  program.dialogs.answer('open', [file]);
  const imported = await program.invoke('drawing-document:import-overlay-media', media);
  if (!imported.ok || !('media' in imported)) throw new Error('The picture was not imported.');
  const image = { type: 'sorn-drawing-image', sornDrawingMediaId: imported.media.id };
  const saved = await program.invoke('drawing-document:save', {
    documentSpace,
    id,
    expectedRevision: 2,
    expectedPageRevision: 1,
    overlayJson: { ...overlay('거실'), objects: [image, ...overlay('거실').objects] },
  });
  expect(saved).toMatchObject({ ok: true, document: { revision: 3, pageRevision: 2 } });
  await program.kill();

  const [next] = await openProgram({ cloud, profile: program.profile });
  const loaded = await next.invoke('drawing-document:load', { documentSpace, id });
  expect(loaded).toMatchObject({
    ok: true,
    document: { title: '평면도', revision: 3, recovered: false, overlayJson: { objects: [image, { text: '거실' }] } },
  });
  const read = await next.invoke('drawing-document:read-overlay-media', {
    documentSpace,
    id,
    mediaId: imported.media.id,
  });
  expect(read).toMatchObject({ ok: true, media: imported.media });
  const removed = await next.invoke('drawing-document:delete', { documentSpace, id });
  expect(removed).toMatchObject({ ok: true, deleted: true });
  expect(await next.invoke('drawing-document:list', { documentSpace })).toMatchObject({ ok: true, documents: [] });
});
