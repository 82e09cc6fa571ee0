/** Builds each piece of furniture from simple shapes, in real size. */
import { createShaper, type Shaper } from './shapes.ts';

/**
 * The position in this list decides which tile of the texture a skin uses, both when painting and
 * when shaping. Changing the order changes the texture and the models together. Five columns in a
 * square leave room for 25 skins.
 */
export const SKINS = [
  'fabric',
  'softFabric',
  'accentFabric',
  'front',
  'linen',
  'wood',
  'darkWood',
  'paleWood',
  'metal',
  'stone',
  'white',
  'dark',
  'glow',
  'leaf',
  'youngLeaf',
  'soil',
  'water',
] as const;
export type Skin = (typeof SKINS)[number];
/** Number of columns in the shared texture of all surface materials. */
export const SKIN_COLUMNS = 5;
/**
 * Adds shapes to the mesh behind the given shaper and returns nothing, so one build function can
 * call another, as `diningSet` does.
 */
type Build = (shape: Shaper<Skin>) => void;

interface Piece {
  /**
   * Set only on pieces that are lamps, to tell how they are mounted.
   */
  lamp?: 'pendant' | 'floor' | 'table';
  build: Build;
}

const BOTH = [-1, 1] as const;
/**
 * The four sign pairs. Multiplying them by half a width and half a depth gives the places of four
 * legs.
 */
const CORNERS = BOTH.flatMap((x) => BOTH.map((z) => [x, z] as const));

/**
 * Sizes are in meters, with x to the side, y up and z toward the front. A box is placed by the
 * middle of its base: `at` gives the center in x and z but the lower edge in y. A box at 0.13 with
 * a height of 0.2 ends at 0.33.
 */
const sofa: Build = ({ box, rod }) => {
  box('fabric', { at: [0, 0.13, 0], size: [2.16, 0.2, 0.88], round: 0.05 });
  box('fabric', { at: [0, 0.3, -0.35], size: [2.1, 0.44, 0.2], round: 0.08 });
  for (const side of BOTH) {
    box('fabric', { at: [side * 1.0, 0.14, 0.01], size: [0.2, 0.46, 0.9], round: 0.08, puff: 0.01 });
  }
  // Cushions 0.59 wide at steps of 0.6 leave a narrow seam. The back cushions start at 0.46,
  // slightly below the top of the seat at 0.49, so no gap opens when they lean.
  for (const side of [-0.6, 0, 0.6]) {
    box('softFabric', { at: [side, 0.32, 0.09], size: [0.59, 0.17, 0.7], round: 0.06, puff: 0.025 });
    box('softFabric', { at: [side, 0.46, -0.2], size: [0.58, 0.38, 0.17], round: 0.07, puff: 0.035, lean: 12 });
  }
  // The pillows rest at 0.49, the top of the seat cushions (0.32 + 0.17). Move them along if the
  // seat changes.
  box('accentFabric', {
    at: [-0.72, 0.49, -0.02],
    size: [0.44, 0.4, 0.1],
    round: 0.045,
    puff: 0.04,
    turn: 16,
    lean: 22,
  });
  box('linen', { at: [0.74, 0.49, -0.02], size: [0.42, 0.38, 0.1], round: 0.045, puff: 0.04, turn: -14, lean: 22 });
  // A rod runs from foot to top, with a radius for each end. The feet stand farther out and are
  // thinner, and the tops end at 0.15, inside the body that begins at 0.13.
  for (const [x, z] of CORNERS) rod('darkWood', [x * 0.98, 0, z * 0.36], [x * 0.94, 0.15, z * 0.33], 0.016, 0.024);
};

const armchair: Build = ({ box, rod }) => {
  box('fabric', { at: [0, 0.24, 0.02], size: [0.66, 0.12, 0.66], round: 0.05 });
  box('softFabric', { at: [0, 0.33, 0.05], size: [0.58, 0.14, 0.62], round: 0.06, puff: 0.025 });
  box('fabric', { at: [0, 0.32, -0.28], size: [0.72, 0.5, 0.15], round: 0.07, puff: 0.02, lean: 12 });
  for (const side of BOTH) {
    box('fabric', { at: [side * 0.33, 0.28, 0.02], size: [0.11, 0.32, 0.66], round: 0.05, puff: 0.01 });
  }
  // The legs end at 0.27, inside the frame that starts at 0.24, so no gap shows at the slanted
  // joint.
  for (const [x, z] of CORNERS) rod('wood', [x * 0.33, 0, z * 0.35], [x * 0.26, 0.27, z * 0.25], 0.013, 0.022);
};

const chair: Build = ({ box, rod }) => {
  box('fabric', { at: [0, 0.43, 0.02], size: [0.46, 0.055, 0.44], round: 0.025, puff: 0.01 });
  box('wood', { at: [0, 0.41, 0.02], size: [0.44, 0.025, 0.42], round: 0.01 });
  box('fabric', { at: [0, 0.58, -0.215], size: [0.44, 0.21, 0.035], round: 0.017, puff: 0.012, lean: 9 });
  for (const side of BOTH) {
    rod('wood', [side * 0.2, 0, 0.22], [side * 0.19, 0.42, 0.19], 0.012, 0.018);
    // The rear leg and the back post meet at the same point with the same radius of 0.018, so they
    // look like one bent piece of wood. Change both ends together.
    rod('wood', [side * 0.2, 0, -0.23], [side * 0.19, 0.43, -0.18], 0.012, 0.018);
    rod('wood', [side * 0.19, 0.43, -0.18], [side * 0.19, 0.8, -0.25], 0.018, 0.012);
  }
};

const coffeeTable: Build = ({ box, lathe }) => {
  // A lathe spins a profile around the vertical axis at the given point. Each pair is a radius and
  // a height above that point; starting and ending at radius 0 closes the shape below and above.
  lathe(
    'wood',
    [-0.18, 0, 0],
    [
      [0, 0],
      [0.36, 0],
      [0.36, 0.33],
      [0.39, 0.35],
      [0.39, 0.375],
      [0, 0.375],
    ],
  );
  // The second table is 0.46 high and the first 0.375. Their tops overlap when seen from above,
  // and this one passes over the other because its plate begins at 0.44.
  lathe(
    'stone',
    [0.34, 0, 0.08],
    [
      [0, 0],
      [0.2, 0],
      [0.17, 0.03],
      [0.05, 0.06],
      [0.05, 0.42],
      [0.25, 0.44],
      [0.25, 0.46],
      [0, 0.46],
    ],
  );
  // The first book lies on the lower table at 0.375, and the second on top of it at 0.375 + 0.025
  // = 0.4.
  box('linen', { at: [-0.28, 0.375, 0.04], size: [0.28, 0.025, 0.2], round: 0.004, turn: 12 });
  box('accentFabric', { at: [-0.27, 0.4, 0.04], size: [0.24, 0.022, 0.17], round: 0.004, turn: 5 });
  lathe('white', [-0.03, 0.375, -0.14], VASE);
};

/**
 * Ends at a radius of 0.022 instead of 0, so the neck stays open. The builders above can use it
 * because they run only after the whole module has loaded.
 */
const VASE = [
  [0, 0],
  [0.045, 0],
  [0.07, 0.05],
  [0.06, 0.1],
  [0.028, 0.15],
  [0.03, 0.18],
  [0.022, 0.18],
] as const;

/**
 * The frame ends at 0.705, exactly where the top begins. The legs reach 0.71, just into the top.
 */
const table: Build = ({ box, rod }) => {
  box('wood', { at: [0, 0.705, 0], size: [1.8, 0.035, 0.9], round: 0.014 });
  box('darkWood', { at: [0, 0.64, 0], size: [1.5, 0.065, 0.62], round: 0.004 });
  for (const [x, z] of CORNERS) rod('wood', [x * 0.8, 0, z * 0.37], [x * 0.72, 0.71, z * 0.3], 0.02, 0.034);
};

const diningSet: Build = (shape) => {
  table(shape);
  // The chair gets its own shaper, because build functions write into the one they are given. Its
  // finished mesh can then be added four times.
  const seat = createShaper<Skin>(SKINS, SKIN_COLUMNS);
  chair(seat);
  // A chair has its back at negative z and faces forward. Those behind the table already face it,
  // and those in front are turned by half.
  for (const [x, z] of CORNERS) shape.add(seat.mesh, [x * 0.42, 0, z * 0.6], z > 0 ? 180 : 0);
};

const desk: Build = ({ box, rod, lathe }) => {
  box('wood', { at: [0, 0.71, 0], size: [1.4, 0.03, 0.7], round: 0.01 });
  // The drawer unit hangs from the top: 0.56 + 0.15 is 0.71, the underside of the board.
  box('white', { at: [0.44, 0.56, 0], size: [0.44, 0.15, 0.58], round: 0.006 });
  box('darkWood', { at: [0.44, 0.62, 0.295], size: [0.14, 0.012, 0.012], round: 0.004 });
  for (const [x, z] of CORNERS) rod('metal', [x * 0.64, 0, z * 0.3], [x * 0.62, 0.71, z * 0.28], 0.013, 0.016);
  // A laptop, and a lamp with a bent arm.
  box('metal', { at: [-0.1, 0.74, 0.08], size: [0.32, 0.012, 0.22], round: 0.004 });
  box('dark', { at: [-0.1, 0.755, -0.05], size: [0.32, 0.21, 0.008], round: 0.003, lean: 16 });
  lathe(
    'dark',
    [-0.54, 0.74, -0.2],
    [
      [0, 0],
      [0.08, 0],
      [0.08, 0.015],
      [0, 0.02],
    ],
  );
  // Both parts of the arm share the point at height 1.05, which forms the bend.
  rod('dark', [-0.54, 0.75, -0.2], [-0.58, 1.05, -0.22], 0.007);
  rod('dark', [-0.58, 1.05, -0.22], [-0.4, 1.18, -0.12], 0.007);
  // This profile starts at its widest radius, not on the axis, so the shade is open below and
  // closed above.
  lathe(
    'dark',
    [-0.37, 1.1, -0.1],
    [
      [0.075, 0],
      [0.03, 0.09],
      [0, 0.1],
    ],
  );
};

const bed: Build = ({ box }) => {
  box('wood', { at: [0, 0.1, 0.04], size: [1.68, 0.18, 2.04], round: 0.02 });
  // The plinth is smaller than the frame above it, so the frame seems to float.
  box('darkWood', { at: [0, 0, 0.04], size: [1.4, 0.1, 1.7] });
  box('fabric', { at: [0, 0.08, -0.99], size: [1.78, 0.98, 0.11], round: 0.045, puff: 0.012 });
  box('white', { at: [0, 0.28, 0.04], size: [1.6, 0.24, 1.98], round: 0.07 });
  // The duvet is 1.74 wide on a mattress of 1.6, so it hangs over both sides. It begins at 0.36,
  // below the mattress top at 0.52, to wrap around the edges.
  box('linen', { at: [0, 0.36, 0.28], size: [1.74, 0.2, 1.56], round: 0.075, puff: 0.018 });
  box('softFabric', { at: [0, 0.4, 0.72], size: [1.78, 0.19, 0.6], round: 0.07, puff: 0.01 });
  for (const side of BOTH) {
    box('white', { at: [side * 0.4, 0.5, -0.72], size: [0.7, 0.42, 0.15], round: 0.07, puff: 0.04, lean: 38 });
    box('softFabric', { at: [side * 0.36, 0.5, -0.52], size: [0.5, 0.34, 0.12], round: 0.05, puff: 0.035, lean: 40 });
  }
};

const nightstand: Build = ({ box, rod, lathe }) => {
  box('wood', { at: [0, 0.14, 0], size: [0.48, 0.36, 0.4], round: 0.012 });
  // Two drawer fronts, from 0.165 to 0.315 and from 0.325 to 0.475, with a gap of 0.01 between
  // them. They stick out a little from the body, whose front is also at 0.2.
  box('paleWood', { at: [0, 0.165, 0.2], size: [0.44, 0.15, 0.012] });
  box('paleWood', { at: [0, 0.325, 0.2], size: [0.44, 0.15, 0.012] });
  for (const [x, z] of CORNERS) rod('darkWood', [x * 0.2, 0, z * 0.16], [x * 0.19, 0.15, z * 0.15], 0.01, 0.015);
  lathe(
    'white',
    [0.04, 0.5, -0.04],
    [
      [0, 0],
      [0.06, 0],
      [0.085, 0.06],
      [0.07, 0.13],
      [0.02, 0.17],
      [0.012, 0.2],
    ],
  );
  // The shade starts at 0.68, just below the end of the lamp's neck at 0.5 + 0.2 = 0.7, so the two
  // parts join.
  lathe(
    'glow',
    [0.04, 0.68, -0.04],
    [
      [0.13, 0],
      [0.1, 0.18],
      [0, 0.18],
    ],
  );
};

const shelf: Build = ({ box, lathe }) => {
  const [width, depth] = [1, 0.34];
  for (const side of BOTH) box('wood', { at: [side * (width / 2 - 0.012), 0, 0], size: [0.024, 1.9, depth] });
  box('paleWood', { at: [0, 0, -depth / 2 + 0.006], size: [width - 0.03, 1.9, 0.01] });
  // Lower edges of the boards, which are 0.024 thick. The books follow these numbers, but the
  // three vessels below have fixed heights, such as 1.15 + 0.024 = 1.174, and must be moved by
  // hand.
  const boards = [0.03, 0.41, 0.78, 1.15, 1.52, 1.876];
  for (const y of boards) box('wood', { at: [0, y, 0], size: [width - 0.04, 0.024, depth - 0.01] });
  const covers: readonly Skin[] = ['linen', 'fabric', 'white', 'dark', 'accentFabric', 'softFabric', 'paleWood'];
  const rows: readonly (readonly [board: number, from: number, count: number])[] = [
    [0, -0.45, 9],
    [1, 0.02, 9],
    [2, -0.45, 12],
    [3, -0.1, 7],
    [4, -0.45, 6],
  ];
  for (const [board, from, count] of rows) {
    let x = from;
    for (let book = 0; book < count; book += 1) {
      // Remainders vary the books without chance, so the model comes out the same each time. Book
      // 1 on board 0 is 0.026 + 2 * 0.006 = 0.038 thick and 0.2 + 5 * 0.018 = 0.29 high. That is
      // also the greatest height, and it fits between the boards.
      const [thick, high] = [0.026 + ((book * 7 + board * 3) % 5) * 0.006, 0.2 + ((book * 5 + board) % 6) * 0.018];
      const cover = covers[(book * 3 + board * 2) % covers.length] ?? 'linen';
      // Boxes are placed by their middle, so half the thickness is added to the left edge. The
      // missing 0.002 leaves a thin line between books.
      box(cover, { at: [x + thick / 2, (boards[board] ?? 0) + 0.024, -0.02], size: [thick - 0.002, high, 0.2] });
      x += thick;
    }
  }
  lathe(
    'accentFabric',
    [-0.26, 0.435, 0],
    [
      [0, 0],
      [0.08, 0],
      [0.12, 0.09],
      [0.05, 0.19],
      [0.06, 0.23],
    ],
  );
  lathe(
    'white',
    [0.3, 1.174, 0],
    [
      [0, 0],
      [0.05, 0],
      [0.1, 0.07],
      [0.1, 0.12],
      [0.09, 0.12],
    ],
  );
  lathe('stone', [0.2, 1.544, 0], VASE);
};

const sideboard: Build = ({ box, rod, lathe }) => {
  box('wood', { at: [0, 0.14, 0], size: [1.8, 0.46, 0.42], round: 0.01 });
  for (const door of [-1.5, -0.5, 0.5, 1.5]) {
    box('paleWood', { at: [door * 0.437, 0.165, 0.212], size: [0.428, 0.41, 0.014], round: 0.004 });
    // The remainder keeps the sign in JavaScript: -1.5 and -0.5 both give -0.5, while 0.5 and 1.5
    // give 0.5. The two left doors therefore have the handle on their right and the two right
    // doors on their left, all toward the middle.
    box('metal', { at: [door * 0.437 + (door % 1 > 0 ? -0.17 : 0.17), 0.33, 0.224], size: [0.01, 0.1, 0.014] });
  }
  for (const [x, z] of CORNERS) rod('darkWood', [x * 0.8, 0, z * 0.16], [x * 0.78, 0.15, z * 0.14], 0.011, 0.017);
  lathe(
    'stone',
    [-0.6, 0.6, 0],
    VASE.map(([radius, height]) => [radius * 1.6, height * 1.6] as const),
  );
  box('linen', { at: [0.55, 0.6, 0], size: [0.3, 0.03, 0.22], turn: 8 });
  box('fabric', { at: [0.55, 0.63, 0], size: [0.25, 0.025, 0.18], turn: -4 });
};

const wardrobe: Build = ({ box }) => {
  box('white', { at: [0, 0.06, -0.01], size: [1.6, 2.14, 0.57], round: 0.006 });
  box('dark', { at: [0, 0, -0.02], size: [1.54, 0.06, 0.52] });
  for (const door of [-1.5, -0.5, 0.5, 1.5]) {
    box('front', { at: [door * 0.398, 0.075, 0.285], size: [0.39, 2.11, 0.02], round: 0.004 });
    // The signs put the handles of the two inner doors next to each other at the middle, at about
    // 0.044 to each side, and those of the outer doors near the outer edges of the wardrobe.
    box('metal', {
      at: [door * 0.398 + (Math.abs(door) > 1 ? -1 : 1) * Math.sign(door) * -0.155, 0.95, 0.3],
      size: [0.012, 0.3, 0.018],
    });
  }
};

const kitchen: Build = ({ box, rod, lathe }) => {
  box('dark', { at: [0, 0, -0.03], size: [2.64, 0.1, 0.5] });
  box('white', { at: [0, 0.1, -0.01], size: [2.68, 0.76, 0.56] });
  for (let unit = 0; unit < 5; unit += 1) {
    // Five units of 0.536 add up to 2.68, the width of the body, and the first has its middle at
    // -1.072.
    const x = -1.072 + unit * 0.536;
    const drawers = unit === 1 || unit === 3 ? 3 : 1;
    for (let drawer = 0; drawer < drawers; drawer += 1) {
      // A unit with three drawers has steps of 0.25, so its fronts start at 0.105, 0.355 and
      // 0.605. Each front is 0.006 lower than its step, which leaves the gap.
      const height = 0.75 / drawers;
      box('front', { at: [x, 0.105 + drawer * height, 0.278], size: [0.53, height - 0.006, 0.02], round: 0.004 });
      box('metal', { at: [x, 0.105 + (drawer + 1) * height - 0.05, 0.292], size: [0.2, 0.012, 0.016] });
    }
    box('wood', { at: [x, 1.5, -0.145], size: [0.53, 0.72, 0.32], round: 0.004 });
  }
  box('stone', { at: [0, 0.86, 0], size: [2.7, 0.03, 0.62], round: 0.006 });
  // Fills the space from the worktop at 0.89 to the wall cabinets at 1.5.
  box('stone', { at: [0, 0.89, -0.3], size: [2.7, 0.61, 0.012] });
  box('glow', { at: [0, 1.492, -0.2], size: [2.6, 0.008, 0.03] });
  // Nothing is cut out of the worktop. Sink and hob are thin plates whose tops lie slightly
  // higher: stone at 0.89, steel at 0.894 and the dark basin at 0.896. Equal heights would make
  // the surfaces compete for the same pixels.
  box('metal', { at: [0.53, 0.884, 0.02], size: [0.5, 0.01, 0.38], round: 0.004 });
  box('dark', { at: [0.53, 0.889, 0.02], size: [0.44, 0.007, 0.32] });
  box('dark', { at: [-0.55, 0.888, 0.02], size: [0.56, 0.008, 0.46], round: 0.003 });
  rod('metal', [0.53, 0.89, -0.21], [0.53, 1.2, -0.21], 0.012);
  rod('metal', [0.53, 1.2, -0.21], [0.53, 1.2, -0.02], 0.012);
  rod('metal', [0.53, 1.2, -0.02], [0.53, 1.14, -0.01], 0.012);
  lathe('white', [1.1, 0.89, -0.12], VASE);
};

const floorLamp: Build = ({ rod, lathe }) => {
  lathe(
    'metal',
    [0, 0, 0],
    [
      [0, 0],
      [0.14, 0],
      [0.14, 0.02],
      [0.02, 0.03],
      [0, 0.03],
    ],
  );
  // The pole ends at 1.32, inside the shade that spans 1.24 to 1.55.
  rod('metal', [0, 0.02, 0], [0, 1.32, 0], 0.01);
  lathe(
    'glow',
    [0, 1.24, 0],
    [
      [0.21, 0],
      [0.16, 0.31],
      [0, 0.31],
    ],
  );
  // A shallow cone inside the open shade, so that a glowing surface shows from below instead of
  // the hollow inside.
  lathe(
    'glow',
    [0, 1.24, 0],
    [
      [0, 0.06],
      [0.2, 0.02],
    ],
  );
};

/** The cord is long enough to reach the ceiling when the lamp is placed in a room. */
const pendant: Build = ({ rod, lathe }) => {
  // Height 0 is the lower edge of the shade, not the floor, so the lamp must be placed at the
  // height where it hangs.
  lathe(
    'metal',
    [0, 0, 0],
    [
      [0.225, 0],
      [0.215, 0.07],
      [0.17, 0.15],
      [0.09, 0.2],
      [0.03, 0.22],
      [0, 0.22],
    ],
  );
  lathe(
    'glow',
    [0, 0, 0],
    [
      [0, 0.03],
      [0.215, 0.015],
    ],
  );
  // The cord starts at 0.21, just inside the cap that closes at 0.22.
  rod('dark', [0, 0.21, 0], [0, 0.6, 0], 0.004);
};

const plant: Build = ({ rod, lathe, leaf }) => {
  // The profile turns inward at the rim and goes down again to 0.32, which gives the pot a visible
  // thickness. The soil begins near that inner edge.
  lathe(
    'stone',
    [0, 0, 0],
    [
      [0, 0],
      [0.14, 0],
      [0.19, 0.34],
      [0.19, 0.36],
      [0.165, 0.36],
      [0.16, 0.32],
    ],
  );
  lathe(
    'soil',
    [0, 0, 0],
    [
      [0.165, 0.32],
      [0, 0.33],
    ],
  );
  for (let stem = 0; stem < 7; stem += 1) {
    // Steps of 137.5 degrees, the golden angle, spread the stems around the pot without lining
    // them up: stem 3 stands at 412.5, which is 52.5 degrees.
    const heading = stem * 137.5;
    const [x, z] = [Math.cos((heading * Math.PI) / 180), Math.sin((heading * Math.PI) / 180)];
    // The two remainders repeat together only after 12 stems, so the seven here all differ. Stem 5
    // leans 0.15 outward and is 0.89 high.
    const [lean, top] = [0.05 + (stem % 3) * 0.05, 0.74 + (stem % 4) * 0.15];
    rod('leaf', [x * 0.03, 0.3, z * 0.03], [x * lean, top, z * lean], 0.009, 0.005);
    for (let each = 0; each < 3; each += 1) {
      // Leaves go down the stem in steps of 0.13, each shorter than the one above and with a
      // smaller last angle.
      const height = top - each * 0.13;
      leaf(
        (stem + each) % 3 === 0 ? 'youngLeaf' : 'leaf',
        [x * lean, height, z * lean],
        0.36 - each * 0.03,
        0.17,
        heading + each * 125,
        48 - each * 12,
      );
    }
  }
};

const bathtub: Build = ({ lathe, rod }) => {
  // Flattens the round profile in depth: a radius of 0.85 stays 1.7 meters wide but becomes about
  // 0.8 deep. The tub and the water need the same value, or the water would not meet the wall.
  const squash = 0.47;
  // The profile climbs the outside, crosses the rim at 0.585 and goes down the inside to 0.44,
  // just below the water at 0.46, so the missing bottom stays hidden.
  lathe(
    'white',
    [0, 0, 0],
    [
      [0.62, 0],
      [0.7, 0.06],
      [0.83, 0.54],
      [0.85, 0.57],
      [0.83, 0.585],
      [0.79, 0.57],
      [0.72, 0.44],
    ],
    squash,
  );
  lathe(
    'water',
    [0, 0, 0],
    [
      [0.74, 0.46],
      [0, 0.46],
    ],
    squash,
  );
  // The pipe stands behind the tub, whose rim is only about 0.3 deep at this x, and its mouth ends
  // above the water.
  rod('metal', [0.55, 0, -0.37], [0.55, 0.86, -0.37], 0.013);
  rod('metal', [0.55, 0.86, -0.37], [0.55, 0.86, -0.18], 0.013);
};

const rug: Build = ({ box }) => {
  box('softFabric', { at: [0, 0, 0], size: [2.4, 0.012, 1.7], round: 0.005 });
  // The inner field ends at 0.0135, 1.5 millimeters above the rug, so it shows clearly and leaves
  // a border of 0.1 on each side.
  box('linen', { at: [0, 0.004, 0], size: [2.2, 0.0095, 1.5], round: 0.003 });
};

/**
 * `satisfies` checks the entries but keeps the exact keys, from which `FurniturePiece` is derived.
 * A piece added here becomes a valid name at once.
 */
export const PIECES = {
  sofa: { build: sofa },
  armchair: { build: armchair },
  chair: { build: chair },
  coffeeTable: { build: coffeeTable },
  table: { build: table },
  diningSet: { build: diningSet },
  desk: { build: desk },
  sideboard: { build: sideboard },
  shelf: { build: shelf },
  wardrobe: { build: wardrobe },
  bed: { build: bed },
  nightstand: { build: nightstand },
  kitchen: { build: kitchen },
  floorLamp: { lamp: 'floor', build: floorLamp },
  pendant: { lamp: 'pendant', build: pendant },
  plant: { build: plant },
  bathtub: { build: bathtub },
  rug: { build: rug },
} as const satisfies Record<string, Piece>;

export type FurniturePiece = keyof typeof PIECES;
