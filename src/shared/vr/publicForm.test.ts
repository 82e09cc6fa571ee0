/*
 * Checks what visitors receive by planting one marker text in the private fields of a tour and
 * searching the JSON of the public form for it. The samples build on each other: secrets go into
 * records of many kinds, and file details into asset references. Further tests create the public
 * form from its own result and pin down the rules for file names and missing images.
 */
import * as fc from 'fast-check';
import { expect, it } from 'vitest';
import { FORBIDDEN_KEYS, PRIVATE_ASSET_KEYS } from './privateMembers.ts';
import { storedTour } from './testTours.ts';
import { createPublicVrProjectConfig, createPublicVrSceneImageRef, normalizeVrProject } from './vrProjectSchema.ts';

const PRIVATE = 'PRIVATE';
/**
 * Keys added to FORBIDDEN_KEYS are tested without a change here. The extra names are found by the
 * pattern instead, and "API-KEY" covers capitals and the hyphen.
 */
const secrets = Object.fromEntries(
  [...FORBIDDEN_KEYS, 'apiKey', 'API-KEY', 'accessToken', 'sessionId', 'password', 'clientSecret'].map((key) => [
    key,
    PRIVATE,
  ]),
);
const fileFacts = { ...Object.fromEntries(PRIVATE_ASSET_KEYS.map((key) => [key, PRIVATE])), ...secrets };
const leaf = (assetId: string) => ({
  assetId,
  fileName: `${PRIVATE}.jpg`,
  ext: 'webp',
  mimeType: 'image/webp',
  width: 8192,
  height: 4096,
  bytes: 5,
  sha256: PRIVATE,
  sourceSha256: PRIVATE,
  variantRole: PRIVATE,
  policyVersion: 1,
});
/**
 * The source and the standard variant have the marker in their asset ids, so the test fails if
 * either of them is still referenced. The high variant shares its id with the image itself.
 */
const imported = {
  ...leaf('high'),
  source: leaf(`${PRIVATE}_source`),
  variants: { high: leaf('high'), standard: leaf(`${PRIVATE}_standard`) },
  thumbnail: leaf('thumbnail'),
  variantPolicyVersion: 1,
  originalWidth: 9999,
  downscaled: true,
};

it('contains no private fields at any depth', () => {
  const tour = {
    id: 'vr_project_1',
    ...secrets,
    teamSource: { organizationId: PRIVATE, savedContentHash: PRIVATE },
    personalSource: { userId: PRIVATE, assetHashes: { a: PRIVATE } },
    settings: { ...secrets, icons: { home: { assetId: 'icon', ...fileFacts } }, themeOverrides: { nested: [secrets] } },
    menu: { links: [{ label: 'Home', ...secrets }] },
    formConfig: { answers: PRIVATE },
    floorplans: [{ image: { assetId: 'plan', ...fileFacts } }],
    scenes: {
      a: {
        image: imported,
        images: { vr_global_set_base: imported },
        group: secrets,
        ...secrets,
        individualOptions: [{ image: imported, ...secrets }],
        infoHotspots: [{ image: { assetId: 'photo', ...fileFacts }, ...secrets }],
        nadirPatch: { assetId: 'nadir', ...fileFacts },
        audioAsset: { assetId: 'audio', ...fileFacts },
      },
    },
  };
  const config = createPublicVrProjectConfig(tour);
  expect(JSON.stringify(config)).not.toContain(PRIVATE);
  // The marker would also be missing if the assets had been removed entirely, so this checks that
  // they are still there.
  expect(config.scenes.a).toMatchObject({ nadirPatch: { assetId: 'nadir' }, audioAsset: { assetId: 'audio' } });
  const file = { ext: 'webp', extension: 'webp', mimeType: 'image/webp', width: 8192, height: 4096 };
  const image = { assetId: 'high', fileName: 'high.webp', ...file };
  expect(config.scenes.a?.image).toEqual({
    ...image,
    thumbnail: { assetId: 'thumbnail', fileName: 'thumbnail.webp', ...file },
  });
  // Normalization keeps the two source records; removing them is left to the public form.
  expect(normalizeVrProject(tour)).toMatchObject({ teamSource: tour.teamSource, personalSource: tour.personalSource });
});

it('does not change when it is created again from its own result, as after an interrupted publication', async () => {
  await fc.assert(
    fc.property(storedTour, (tour) => {
      const config = JSON.stringify(createPublicVrProjectConfig(tour));
      // The first result has no source or variants, so the second pass treats an import as a
      // single image and keeps its name. That works because the name is already the neutral one.
      expect(JSON.stringify(createPublicVrProjectConfig(JSON.parse(config)))).toBe(config);
    }),
  );
});

it('keeps the file name of a single image and omits empty images', () => {
  const image = { assetId: 'a', fileName: 'living room.jpg', ext: 'jpeg', extension: 'jpg' };
  expect(createPublicVrSceneImageRef(image)).toMatchObject({ fileName: image.fileName, ext: 'jpg', extension: 'jpg' });
  // A source marks the image as an import, and without an extension there is no neutral name.
  expect(createPublicVrSceneImageRef({ assetId: 'a', fileName: 'a', source: image })).toMatchObject({ fileName: null });
  expect(createPublicVrSceneImageRef({ fileName: 'a.jpg' })).toBeNull();
  // The scene id "session" matches the pattern for private keys. The scene must survive, because
  // here the key is an id and not a field name.
  const { scenes } = createPublicVrProjectConfig({ id: 'p', scenes: { session: { individualOptions: [{}] } } });
  expect(scenes).toMatchObject({ session: { image: null, images: {}, individualOptions: [{ image: null }] } });
  expect(() => createPublicVrProjectConfig({ teamSource: {} })).toThrow('project_id_required');
});
