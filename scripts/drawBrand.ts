/**
 * Draws the brand images into the public folder of the pages: favicon, application icon and splash frames. Run it after
 * changing the logo. The logo shows the ceiling and two walls of a room; the gaps between them form the letter T, and
 * the splash frames move daylight over them.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';

const PUBLIC = join(import.meta.dirname, '../src/renderer/public');
const CANVAS = '#101112';
const INK = '#eeeae2';
const ICON_PIXELS = 512;

/** Opacity of the ceiling, the left wall and the right wall. */
type Light = readonly [ceiling: number, left: number, right: number];
const MORNING: Light = [0.6, 1, 0.32];
const DAY: readonly Light[] = [MORNING, [1, 0.72, 0.5], [0.6, 0.32, 1], [0.42, 0.5, 0.72]];

function icon([ceiling, left, right]: Light): string {
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 64 64">
  <title>Tarvexbrd</title>
  <rect width="64" height="64" rx="15" fill="${CANVAS}"/>
  <g transform="translate(8 8)" fill="${INK}">
    <path fill-opacity="${ceiling}" d="M13 4H35A9 9 0 0 1 44 13V17H4V13A9 9 0 0 1 13 4Z"/>
    <path fill-opacity="${left}" d="M4 21H22V44H13A9 9 0 0 1 4 35Z"/>
    <path fill-opacity="${right}" d="M26 21H44V35A9 9 0 0 1 35 44H26Z"/>
  </g>
</svg>
`;
}

async function drawPicture(light: Light, path: string): Promise<void> {
  const density = (72 * ICON_PIXELS) / 64;
  const image = sharp(Buffer.from(icon(light)), { density }).resize(ICON_PIXELS, ICON_PIXELS);
  await image.png({ palette: true, compressionLevel: 9 }).toFile(join(PUBLIC, path));
}

await writeFile(join(PUBLIC, 'favicon.svg'), icon(MORNING));
await drawPicture(MORNING, 'app-icon.png');
for (const [index, light] of DAY.entries()) await drawPicture(light, `splash/loading_${index + 1}.png`);
