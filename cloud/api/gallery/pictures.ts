/** Pictures of published generations: a separate copy of each, and reduced versions for the public. */
import type { ApiAnswer, Cloud } from '../../contract.ts';
import { Refusal } from '../refusal.ts';

/** Length of the longer side of public pictures, in pixels. */
const SIZES: Readonly<Record<string, number>> = { thumb: 480, view: 1600 };

export function keyOf(submissionId: string, role: string): string {
  return `gallery/${submissionId}/${role}`;
}

export async function answerPicture(cloud: Cloud, key: string): Promise<ApiAnswer> {
  const [facts, bytes] = await Promise.all([
    cloud.objects.head(cloud.buckets.assets, key),
    cloud.objects.read(cloud.buckets.assets, key),
  ]);
  if (!facts || !bytes) throw new Refusal(404, 'gallery_media_not_found');
  return { headers: { 'content-type': facts.contentType, 'cache-control': 'private' }, body: bytes };
}

/** Creates the reduced version when it is first requested. */
export async function answerPublicPicture(cloud: Cloud, id: string, role: string, size: string): Promise<ApiAnswer> {
  const side = Object.hasOwn(SIZES, size) ? SIZES[size] : undefined;
  if (!side) throw new Refusal(400, 'gallery_request_invalid');
  const key = keyOf(id, `${role}-${size}`);
  if (!(await cloud.objects.head(cloud.buckets.assets, key))) {
    const original = await cloud.objects.read(cloud.buckets.assets, keyOf(id, role));
    if (!original) throw new Refusal(404, 'gallery_media_not_found');
    const { default: sharp } = await import('sharp');
    const small = sharp(original).autoOrient().resize(side, side, { fit: 'inside', withoutEnlargement: true });
    await cloud.objects.write(cloud.buckets.assets, key, await small.webp({ quality: 84 }).toBuffer(), 'image/webp');
  }
  return answerPicture(cloud, key);
}
