/**
 * The list of files of a published tour for the first protocol. Its hash is calculated from the exact JSON text, so the
 * order of fields must not change.
 */
import { z } from 'zod';
import { MAX_PUBLISHED_TOUR_BYTES, MAX_PUBLISHED_TOUR_FILES } from '../../limits.ts';
import { sha256Hex, wholeNumber } from '../../records/shapes.ts';
import { CONFIG_PATH, viewerVersion } from './publishShapes.ts';

export const MANIFEST_VERSION = 1;
/** The files and the config. */
export const MAX_OBJECT_COUNT = MAX_PUBLISHED_TOUR_FILES + 1;
export const MAX_MANIFEST_BYTES = 900 * 1024;
export const MAX_CONFIG_BYTES = 1024 ** 2;

/** Without web pages, which would look as if they were from the provider. Tours contain no SVG images. */
const MEDIA_TYPE = /^(?:(?:image|video|audio|model)\/(?!svg)[\w.+-]+|application\/octet-stream)$/;

const packageObject = z
  .strictObject({
    path: z.string().min(1).max(512),
    size: wholeNumber(1),
    mime: z.string().min(1).max(128),
    sha256: sha256Hex,
    kind: z.enum(['asset', 'config']),
  })
  // The server reads the whole config for every visitor.
  .refine(({ path, size, mime, kind }) =>
    path === CONFIG_PATH ? kind === 'config' && size <= MAX_CONFIG_BYTES : kind === 'asset' && MEDIA_TYPE.test(mime),
  );

export const packageManifest = z.strictObject({
  version: z.literal(MANIFEST_VERSION),
  objectCount: wholeNumber(1, MAX_OBJECT_COUNT),
  totalBytes: wholeNumber(1, MAX_PUBLISHED_TOUR_BYTES),
  objects: z.array(packageObject).min(1).max(MAX_OBJECT_COUNT),
  projectSummary: z.strictObject({ sceneCount: wholeNumber(), assetCount: wholeNumber(), viewerVersion }),
});

export type VrPublishPackageObject = Readonly<z.output<typeof packageObject>>;
export type VrPublishPackageManifest = Readonly<z.output<typeof packageManifest>>;
