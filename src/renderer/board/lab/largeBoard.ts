/** A board with 4,000 nodes, 800 of them images of 1600 × 1200, for performance measurements. */

import type { BoardNode } from '../../../shared/board/model.ts';
import type { MemoryAssets } from '../assets/memoryAssets.ts';

const COUNT = 4000;
const COLUMNS = 80;
const PICTURES = 24;
const CELL = { width: 420, height: 340 };

export function largeBoard(): BoardNode[] {
  return Array.from({ length: COUNT }, (_, index): BoardNode => {
    const position = { x: (index % COLUMNS) * CELL.width, y: Math.floor(index / COLUMNS) * CELL.height };
    const id = `node_${index}`;
    if (index % 5 === 0) {
      const data = { assetId: `picture_${index / 5}`, mimeType: 'image/jpeg', locked: false };
      return { id, type: 'referenceNode', position, style: { width: 360, height: 270 }, data };
    }
    const words = `거실 ${index} 남향 창, 오후 4시 빛. Oak floor, linen curtains.`;
    if (index % 5 === 1) {
      const data = { textHtml: words, textStyle: { fontSize: 16 }, locked: false };
      return { id, type: 'textNode', position, style: { width: 240, height: 96 }, data };
    }
    if (index % 5 === 2) {
      const data = { stickerShape: 'note', textHtml: words, textStyle: { fontSize: 14 }, locked: false };
      return { id, type: 'stickerNode', position, style: { width: 160, height: 160 }, data };
    }
    const shape = index % 5 === 3 ? 'rectangle' : 'ellipse';
    const data = { shape, strokeColor: '#8d6e52', strokeWidth: 2, bgColor: '#d9d4ca', textHtml: '', locked: false };
    return { id, type: 'shapeNode', position, style: { width: 160, height: 120 }, data };
  });
}

/**
 * Only a few images are drawn and reused under many ids, so that the benchmark measures the canvas and not the drawing
 * of test images.
 */
export async function largeBoardPictures(assets: MemoryAssets): Promise<void> {
  const drawings = await Promise.all(Array.from({ length: PICTURES }, (_, index) => drawRoom(index)));
  for (let index = 0; index < COUNT / 5; index += 1) {
    assets.put(`picture_${index}`, drawings[index % PICTURES] as Blob);
  }
}

async function drawRoom(seed: number): Promise<Blob> {
  const surface = new OffscreenCanvas(1600, 1200);
  const draw = surface.getContext('2d');
  if (!draw) throw new Error('This window cannot draw');
  const light = draw.createLinearGradient(0, 0, 1600, 1200);
  light.addColorStop(0, `hsl(${seed * 15} 30% 78%)`);
  light.addColorStop(1, `hsl(${seed * 15 + 40} 35% 42%)`);
  draw.fillStyle = light;
  draw.fillRect(0, 0, 1600, 1200);
  for (let part = 0; part < 400; part += 1) {
    draw.fillStyle = `hsl(${(seed * 31 + part * 7) % 360} 30% ${30 + (part % 50)}% / 40%)`;
    draw.fillRect((part * 97) % 1600, (part * 61) % 1200, 40 + (part % 90), 30 + (part % 70));
  }
  return surface.convertToBlob({ type: 'image/jpeg', quality: 0.85 });
}
