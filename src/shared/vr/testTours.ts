/** Generates damaged, outdated and malicious tours for tests. */
import * as fc from 'fast-check';

const ids = fc.constantFrom('a', 'b', 'c', ' a ', '__proto__', 'constructor', 'vr_global_set_base', '7', 7, '', null);
const texts = fc.oneof(
  fc.constantFrom(
    '',
    '  ',
    ' 디스플레이 ',
    '공실',
    '#a1b2c3',
    ' #A1B2C3',
    'lg',
    'info',
    '\ud83d',
    '0x10',
    '1e999',
    '-0',
  ),
  fc.string({ unit: 'binary', maxLength: 100 }),
);
const numbers = fc.oneof(
  fc.constantFrom(0, -0, 0.1 + 0.2, Math.PI, -4, 1e20, Number.MAX_VALUE, Number.POSITIVE_INFINITY, Number.NaN),
  fc.double({ min: -10, max: 10 }),
  fc.integer(),
);
const circle: Record<string, unknown> = { text: 'round' };
circle.self = [circle];
/** Too deep for JSON.stringify. */
const deep = JSON.parse(`${'['.repeat(20_000)}1${']'.repeat(20_000)}`) as unknown;
export const hostile = fc.oneof(
  { weight: 4, arbitrary: texts },
  { weight: 4, arbitrary: numbers },
  { weight: 2, arbitrary: fc.constantFrom(null, undefined, true, false, [], {}) },
  {
    weight: 1,
    arbitrary: fc.constantFrom(circle, deep, [[1], null, 'a'], { toString: 1 }, JSON.parse('{"__proto__":{"id":1}}')),
  },
);

/** Generates records in which each field can be missing or have any value. */
function loosely(members: Readonly<Record<string, fc.Arbitrary<unknown>>>): fc.Arbitrary<Record<string, unknown>> {
  const orAnything = Object.entries(members).map(
    ([name, arbitrary]) => [name, fc.oneof({ weight: 6, arbitrary }, { weight: 1, arbitrary: hostile })] as const,
  );
  return fc.record(Object.fromEntries(orAnything), { requiredKeys: [] });
}

function listOf(item: fc.Arbitrary<unknown>): fc.Arbitrary<unknown[]> {
  return fc.array(fc.oneof({ weight: 8, arbitrary: item }, { weight: 1, arbitrary: hostile }), { maxLength: 5 });
}

function byId(value: fc.Arbitrary<unknown>): fc.Arbitrary<unknown> {
  return fc.array(fc.tuple(ids, value), { maxLength: 5 }).map((entries) => Object.fromEntries(entries));
}

const file = {
  assetId: fc.constantFrom('vr_asset_1', 'vr_asset_2', 5, ''),
  fileName: texts,
  mimeType: texts,
  ext: texts,
  extension: texts,
  contentType: texts,
  width: numbers,
  height: numbers,
  bytes: numbers,
  size: numbers,
  sha256: texts,
  policyVersion: numbers,
};
export const storedPicture = loosely({
  ...file,
  thumbnail: loosely(file),
  source: loosely(file),
  downscaled: fc.boolean(),
  originalWidth: numbers,
  variants: loosely({ high: loosely(file), standard: loosely(file) }),
});
const colors = { iconColor: texts, iconBgColor: texts, labelBgColor: texts, bgColor: texts, pointColor: texts };
const scales = { iconScale: fc.oneof(numbers, texts), labelScale: numbers, buttonScale: texts, textScale: numbers };
export const storedHotspot = loosely({
  id: ids,
  yaw: numbers,
  pitch: numbers,
  rotationDeg: numbers,
  showLabel: fc.boolean(),
  label: texts,
  title: texts,
  icon: texts,
  iconStyle: texts,
  target: ids,
  optionId: ids,
  individualOptionId: ids,
  image: storedPicture,
  ...colors,
  ...scales,
  iconBgEnabled: fc.boolean(),
});
const option = loosely({ id: ids, name: texts, label: texts, image: storedPicture });

export const storedScene = loosely({
  id: ids,
  name: texts,
  typeId: ids,
  group: hostile,
  image: storedPicture,
  images: byId(storedPicture),
  options: listOf(option),
  initialView: loosely({ yaw: numbers, pitch: numbers, fov: numbers }),
  viewLimits: loosely({ yaw: loosely({ enabled: fc.constant(true), leftYaw: numbers, rightYaw: numbers }) }),
  individualOptions: listOf(option),
  individualHotspots: listOf(storedHotspot),
  linkHotspots: listOf(storedHotspot),
  infoHotspots: listOf(storedHotspot),
  floorplanPos: loosely({ floorplanId: ids, x: numbers, y: numbers, headingOffset: numbers }),
  nadirPatch: loosely(file),
});

const position = loosely({ x: numbers, y: numbers });
export const storedViewer = loosely({
  viewerTitle: texts,
  autorotate: fc.boolean(),
  autorotateSpeed: numbers,
  overlayPositions: loosely({ menu: position, globalButtons: position, globalToggleButtons: position }),
  globalButtonsPosition: fc.constantFrom('top-left', 'x'),
  minimapPosition: fc.constantFrom('bottom-right', ''),
  design: loosely({
    ...colors,
    ...scales,
    controlsIconScale: numbers,
    buttonStyle: fc.constantFrom('text', 'x'),
    controls: loosely({ ...colors, ...scales }),
    groupButtons: loosely({ ...colors, ...scales, style: texts }),
    menu: loosely({ ...colors, scale: numbers, align: fc.constantFrom('right', 'x') }),
    hotspots: loosely({ link: loosely({ ...colors, ...scales }), other: hostile }),
  }),
});

export const storedTour = fc
  .tuple(
    loosely({
      title: texts,
      activeTypeId: ids,
      startSceneId: ids,
      globalOptionToggle: hostile,
      notes: hostile,
      settings: loosely({ themeId: texts, icons: hostile, viewer: storedViewer }),
      scenes: byId(storedScene),
      sceneOrder: listOf(ids),
      types: listOf(loosely({ id: ids, name: texts, label: texts, startSceneId: ids, sceneIds: listOf(ids) })),
      floorplans: listOf(loosely({ ...file, id: ids, name: texts, typeId: ids, image: storedPicture })),
      globalOptionSets: listOf(loosely({ id: ids, name: texts, role: fc.constantFrom('toggle', 'group', 'x') })),
      menu: loosely({ enabled: fc.boolean(), links: listOf(hostile) }),
      notice: loosely({ text: texts, html: texts, blocks: listOf(loosely({ text: texts })) }),
      formConfig: loosely({ title: texts, consent: loosely({ retentionDays: numbers, label: texts }) }),
      teamSource: hostile,
    }),
    fc.constantFrom('vr_project_1', ' ', 7),
  )
  .map(([members, id]) => ({ ...members, id }));
