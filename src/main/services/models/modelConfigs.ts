/** The models that run in windows, and their download locations. */
import type { VisionModel } from '../../../shared/vision/modelFiles.ts';
import type { ModelAssetCacheConfig } from './modelManifest.ts';

/**
 * Limits are in binary units: 200 * MIB is 209,715,200 bytes.
 */
const MIB = 1024 * 1024;

interface ModelSettings {
  label: string;
  featureId: string;
  version: string;
  maxFileBytes: number;
  fetchTimeoutMs: number;
  /** The prefix of the environment variables, for example "BG_REMOVER_MODEL" in "BG_REMOVER_MODEL_ALLOWED_HOSTS". */
  prefix: string;
  /**
   * Order matters, as the first variable with a value wins. A value here replaces the location
   * built from the public base URL.
   */
  manifestEnvVars: readonly string[];
}

/**
 * The key 'model' is the one that callers use to read the file. `isSingleFile` lets a manifest
 * describe the file at its top level, and `fileName` applies only if the manifest gives no name.
 */
function singleFileModel(fileName: string, settings: ModelSettings): ModelAssetCacheConfig {
  const fileLabel = `${settings.label} model`;
  return {
    ...commonSettings(settings),
    requiredFileKeys: ['model'],
    defaultFileNames: { model: fileName },
    isSingleFile: true,
    // There is just one file, so the key adds nothing to the label.
    fileLabelOf: () => fileLabel,
    readLabelOf: () => fileLabel,
  };
}

/**
 * The manifest path follows from the feature: 'bg-remover/isnet' gives
 * models/bg-remover/isnet/manifest.json. Changing a `featureId` therefore moves both the place of
 * the manifest on the host and the local folder. The variable with the model's own prefix comes
 * first, so one model can be moved to another host without affecting the others.
 */
function commonSettings({ label, featureId, version, prefix, ...settings }: ModelSettings) {
  return {
    label,
    featureId,
    defaultVersion: version,
    manifestPath: `models/${featureId}/manifest.json`,
    maxFileBytes: settings.maxFileBytes,
    modelFetchTimeoutMs: settings.fetchTimeoutMs,
    manifestEnvVars: settings.manifestEnvVars,
    publicBaseEnvVars: [`${prefix}_PUBLIC_BASE_URL`, 'R2_PUBLIC_URL_BASE', 'R2_PUBLIC_BASE_URL'],
    allowedHostsEnvVar: `${prefix}_ALLOWED_HOSTS`,
  };
}

/**
 * `version` applies only if the manifest names none. It becomes a folder name, so changing it
 * makes the cache look in a new folder. A file whose manifest size exceeds `maxFileBytes` is
 * refused before its download.
 */
export const MODEL_CONFIGS: Readonly<Record<VisionModel, ModelAssetCacheConfig>> = {
  background: singleFileModel('isnet-general-use.onnx', {
    label: 'IS-Net',
    featureId: 'bg-remover/isnet',
    version: 'isnet-general-use-onnx-v1',
    maxFileBytes: 200 * MIB,
    fetchTimeoutMs: 300_000,
    prefix: 'BG_REMOVER_MODEL',
    manifestEnvVars: ['BG_REMOVER_MODEL_MANIFEST_URL'],
  }),
  lines: singleFileModel('mlsd-320-tiny.onnx', {
    label: 'M-LSD',
    featureId: 'material-visualizer/mlsd',
    version: 'mlsd-320-tiny-onnx-v1',
    maxFileBytes: 20 * MIB,
    fetchTimeoutMs: 60_000,
    prefix: 'MATERIAL_VISUALIZER_MLSD',
    manifestEnvVars: ['MATERIAL_VISUALIZER_MLSD_MANIFEST_URL', 'MLSD_MODEL_MANIFEST_URL'],
  }),
  geometry: singleFileModel('moge2.onnx', {
    label: 'MoGe-2',
    featureId: 'material-visualizer/moge2',
    version: 'moge-2-onnx-v1',
    maxFileBytes: 180 * MIB,
    fetchTimeoutMs: 120_000,
    prefix: 'MATERIAL_VISUALIZER_MOGE2',
    manifestEnvVars: ['MATERIAL_VISUALIZER_MOGE2_MANIFEST_URL', 'MOGE2_MODEL_MANIFEST_URL'],
  }),
  segmentation: {
    ...commonSettings({
      label: 'SAM2',
      featureId: 'material-visualizer/sam2',
      version: 'sam2.1-tiny-onnx-v1',
      maxFileBytes: 300 * MIB,
      fetchTimeoutMs: 120_000,
      prefix: 'MATERIAL_VISUALIZER_SAM2',
      manifestEnvVars: [
        'MATERIAL_VISUALIZER_SAM2_MANIFEST_URL',
        'MATERIAL_VISUALIZER_SAM2_MODEL_MANIFEST_URL',
        'SAM2_MODEL_MANIFEST_URL',
      ],
    }),
    requiredFileKeys: ['encoder', 'decoder'],
    isSingleFile: false,
    missingManifestCode: 'missing_manifest_url',
    // Download errors use this label, as in 'encoder model sha256 mismatch'. There are no default
    // file names, so a manifest without names gives encoder.onnx and decoder.onnx.
    fileLabelOf: (key) => `${key} model`,
    // Read errors name the model as well, as in 'SAM2 encoder model is not cached'.
    readLabelOf: (key) => `SAM2 ${key} model`,
  },
};
