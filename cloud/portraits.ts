/** Profile pictures for accounts of the simulated sign-in providers: a figure with a color per account. */
import { createHash } from 'node:crypto';
import type { Cloud } from './contract.ts';

const SIZE = 192;

/** Returns the URL of the picture, which is always the same for an account. */
export async function savePortrait({ objects, buckets }: Cloud, accountId: string): Promise<string> {
  const key = `portraits/${accountId}.png`;
  if (!(await objects.head(buckets.public, key))) {
    const { default: sharp } = await import('sharp');
    const picture = await sharp(Buffer.from(drawPortrait(accountId)))
      .png()
      .toBuffer();
    await objects.write(buckets.public, key, picture, 'image/png');
  }
  return objects.publicAddress(key);
}

function drawPortrait(accountId: string): string {
  const [first = 0, second = 0] = createHash('sha256').update(accountId).digest();
  const hue = Math.round((first / 256) * 360);
  const skin = ['#f2d2b8', '#e3b492', '#c98f68', '#8f5b3d'][second % 4];
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${SIZE}" height="${SIZE}" viewBox="0 0 96 96">
    <rect width="96" height="96" fill="hsl(${hue} 45% 72%)"/>
    <ellipse cx="48" cy="98" rx="34" ry="32" fill="hsl(${hue} 40% 38%)"/>
    <circle cx="48" cy="40" r="19" fill="${skin}"/>
    <path d="M29 38a19 19 0 0 1 38 0q-10-9-19-9t-19 9z" fill="#3a2c26"/>
  </svg>`;
}
