/** A realistic sample board that contains every kind of node. */
import type { BoardNode, PlainRecord } from '../../../shared/board/model.ts';
import { createShapeNode, createTableNode } from '../../../shared/board/nodes/nodeFactories.ts';
import { stickerData } from '../../../shared/board/nodes/stickers.ts';
import { applyTableCommand } from '../../../shared/board/table/tableCommands.ts';
import type { MemoryAssets } from '../assets/memoryAssets.ts';

/**
 * The position of a room in this list becomes its picture index. sampleBoard refers to indexes 0
 * to 3, so removing or reordering entries changes or breaks the pictures shown there.
 */
const ROOMS = [
  { wall: '#d9d2c5', floor: '#9c7f62', light: '#f4e3c1' },
  { wall: '#aab4ad', floor: '#5d5148', light: '#dfe7e2' },
  { wall: '#c9a58c', floor: '#6e4d3b', light: '#f3d4bd' },
  { wall: '#8b97a5', floor: '#c3b69f', light: '#e9eef3' },
];

/**
 * Both samplePictures and sampleBoard build their ids here, so that the picture nodes find the
 * stored assets. Index 0 gives lab_picture_0.
 */
const pictureId = (index: number) => `lab_picture_${index}`;

/**
 * The rooms are drawn and stored one after another. If a drawing fails, the promise rejects and
 * the later rooms are not stored.
 */
export async function samplePictures(assets: MemoryAssets): Promise<void> {
  for (const [index, room] of ROOMS.entries()) assets.put(pictureId(index), await drawRoom(room));
}

export function sampleBoard() {
  // Builds a text node that is one line high: the font size times 1.4, rounded up, plus 8. A size
  // of 56 gives 79 + 8 = 87, and a size of 18 gives 26 + 8 = 34. Sizes above 30 are bold, and the
  // fields in more come last, so they override the defaults.
  const text = (
    id: string,
    x: number,
    y: number,
    width: number,
    html: string,
    fontSize: number,
    more: PlainRecord = {},
  ) =>
    node(id, 'textNode', [x, y, width, Math.ceil(fontSize * 1.4) + 8], {
      textHtml: html,
      textStyle: {
        fontFamily: '',
        fontSize,
        fontWeight: fontSize > 30 ? 700 : 400,
        fontStyle: 'normal',
        textAlign: 'left',
        color: '',
        ...more,
      },
    });
  // Without a parent, nothing is spread, so the node has no parentId key at all. The index selects
  // the stored asset, while the file name counts from 1.
  const picture = (id: string, index: number, place: Place, parentId?: string): BoardNode => ({
    ...node(id, 'referenceNode', place, {
      assetId: pictureId(index),
      mimeType: 'image/png',
      fileName: `거실 ${index + 1}안.png`,
    }),
    ...(parentId && { parentId }),
  });
  // The frame lies at the origin, so the positions of its children read the same relative to the
  // frame and to the board. The five colour shapes are 80 wide at steps of 96, from x = 40 to x =
  // 424, which leaves gaps of 16. The edge refers to the ids of the ellipse and the diamond, so
  // these must change together.
  return {
    nodes: [
      { ...node('frame', 'frameNode', [0, 0, 1180, 700], { label: '거실 · 무드보드', colorIdx: 0 }), zIndex: -1 },
      text('title', 0, -150, 700, '한남동 주택 리모델링', 56),
      text('lead', 0, -60, 620, '남향 거실과 주방. <b>오크 바닥</b>, 리넨 커튼, 낮은 가구.', 18),
      picture('living', 0, [40, 40, 560, 400], 'frame'),
      picture('study', 1, [620, 40, 250, 190], 'frame'),
      picture('bedroom', 2, [890, 40, 250, 190], 'frame'),
      picture('kitchen', 3, [620, 250, 520, 190], 'frame'),
      ...['#c8b79a', '#8d6e52', '#5c6b5d', '#2f3b46', '#d9d4ca'].map((bgColor, index) => ({
        ...createShapeNode({
          id: `colour_${index}`,
          position: { x: 40 + index * 96, y: 470 },
          shape: 'rounded',
          bgColor,
          strokeColor: bgColor,
          style: { width: 80, height: 80 },
        }),
        parentId: 'frame',
      })),
      {
        ...node('note', 'stickerNode', [620, 470, 180, 180], {
          ...stickerData('note'),
          bgColor: '#f3dc8e',
          textHtml: '커튼은 천장까지.<br>샘플 3종 요청',
        }),
        parentId: 'frame',
      },
      {
        ...node('callout', 'stickerNode', [830, 470, 310, 88], {
          ...stickerData('callout'),
          calloutTone: 'warning',
          textHtml: '벽 단열 두께를 먼저 확인해 주세요.',
        }),
        parentId: 'frame',
      },
      {
        ...node('label', 'stickerNode', [830, 590, 200, 56], { ...stickerData('text'), textHtml: '2안 승인' }),
        parentId: 'frame',
      },
      node('symbol', 'stickerNode', [1060, 576, 84, 84], {
        ...stickerData('symbol'),
        symbolId: 'view',
        symbolLang: 'ko',
      }),
      createShapeNode({
        id: 'ellipse',
        position: { x: 1260, y: 60 },
        shape: 'ellipse',
        textHtml: '주방',
        style: { width: 200, height: 120 },
      }),
      createShapeNode({
        id: 'diamond',
        position: { x: 1540, y: 40 },
        shape: 'diamond',
        textHtml: '현관?',
        strokeStyle: 'dashed',
        style: { width: 180, height: 160 },
      }),
      createShapeNode({
        id: 'arrow',
        position: { x: 1260, y: 220 },
        shape: 'arrow',
        style: { width: 240, height: 24 },
      }),
      materialTable(),
      node('link', 'linkNode', [1260, 580, 320, 72], { label: '바닥재 견적', url: 'https://example.com' }),
    ],
    edges: [{ id: 'edge', source: 'ellipse', target: 'diamond', type: 'dashed' }],
    flowStrokes: [
      { id: 'stroke', color: '#e5484d', size: 4, tool: 'pen', opacity: 1, points: wave(1600, 250, 180) },
      {
        id: 'marker',
        color: '#f5d90a',
        size: 22,
        tool: 'highlighter',
        opacity: 0.35,
        points: [
          { x: 0, y: -40 },
          { x: 130, y: -42 },
          { x: 260, y: -40 },
        ],
      },
    ],
  };
}

type Place = readonly [x: number, y: number, width: number, height: number];

/**
 * Splits the place into position and style. The locked flag comes before the given data, so a
 * caller can override it.
 */
function node(id: string, type: string, [x, y, width, height]: Place, data: PlainRecord): BoardNode {
  return { id, type, position: { x, y }, style: { width, height }, data: { locked: false, ...data } };
}

function materialTable(): BoardNode {
  // Only the first row gets a bold weight and a background. For the other rows the condition is
  // false, and spreading false adds no keys.
  const cells = [
    ['공간', '마감', '수량'],
    ['거실', '오크 원목', '32 m²'],
    ['주방', '포세린 타일', '14 m²'],
    ['욕실', '테라조', '6 m²'],
  ].map((row, index) =>
    row.map((text) => ({ text, ...(index === 0 && { fontWeight: 700, backgroundColor: '#8d898022' }) })),
  );
  // The row and column counts match the cells above, four rows of three, and must be changed with
  // them.
  const table = createTableNode({ id: 'table', position: { x: 1260, y: 340 }, rows: 4, columns: 3, selected: false });
  // The texts are entered through the paste command instead of being written into the table model
  // directly.
  const filled = applyTableCommand(table.data.table, null, { action: 'paste-cells', payload: { cells } });
  // If the command returns no result, the unfilled table is used, and null if there is none
  // either. The style replaces the one from the factory.
  return {
    ...table,
    style: { width: 460, height: 184 },
    data: { ...table.data, table: filled?.model ?? table.data.table ?? null },
  };
}

/**
 * Returns 40 points at equal steps from x, which swing by at most 18 around y. With a width of 180
 * the step is 4.5, so the last point is at x + 175.5, one step before the full width.
 */
function wave(x: number, y: number, width: number) {
  return Array.from({ length: 40 }, (_, index) => ({ x: x + (index * width) / 40, y: y + Math.sin(index / 3) * 18 }));
}

/**
 * Draws a room from plain rectangles in its three colors and returns it as a PNG, the type that
 * the picture nodes declare.
 */
async function drawRoom({ wall, floor, light }: (typeof ROOMS)[number]): Promise<Blob> {
  const surface = new OffscreenCanvas(1200, 860);
  const draw = surface.getContext('2d');
  // getContext can return null, and the error then rejects the promise of samplePictures as well.
  if (!draw) throw new Error('This window cannot draw');
  // Each entry is a color, x, y, width and height. The order matters because later rectangles
  // cover earlier ones: the last one is inset by 12 on each side of the dark one before it (282 =
  // 270 + 12, 176 = 200 - 24), which leaves a dark border. Colors with eight digits are
  // translucent and darken what is below.
  const shapes: readonly (readonly [string, number, number, number, number])[] = [
    [wall, 0, 0, 1200, 600],
    [floor, 0, 600, 1200, 260],
    [light, 680, 90, 360, 330],
    [wall, 852, 90, 12, 330],
    ['#00000022', 0, 590, 1200, 14],
    [floor, 120, 470, 470, 120],
    [light, 130, 400, 450, 90],
    ['#00000033', 150, 590, 420, 16],
    ['#2f3b46', 270, 120, 200, 150],
    [light, 282, 132, 176, 126],
  ];
  for (const [color, x, y, width, height] of shapes) {
    draw.fillStyle = color;
    draw.fillRect(x, y, width, height);
  }
  return surface.convertToBlob({ type: 'image/png' });
}
