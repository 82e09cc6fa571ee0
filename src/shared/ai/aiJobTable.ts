/**
 * Every kind of AI job, with its names in all parts of the system. To add a kind, start here: the routes, the watchers,
 * the cleanup at start, the usage of a team, the history and the local cloud read this table.
 */
import { PRODUCTS } from './featureNameRegistry.ts';
import { IMAGE_EDIT_FEATURES } from './imageEditFeaturePolicy.ts';

export interface AiJob {
  /** A job on the server continues without this computer, so its row must survive a restart. */
  runsOn: 'server' | 'computer';
  /** New jobs are sent to `/api/ai/<route>/jobs`. */
  routes: readonly string[];
  /** The type in the rows of this computer. Image edits use the name of their feature instead. */
  rowType: string;
  /** The type in the rows of the server, if it differs. */
  serverType?: string;
  /** The types of older versions. */
  otherTypes: readonly string[];
  /** The type on team boards, or null if the job can't run there. */
  teamType: string | null;
  /** The type of its history entries. Image edits have one for each feature. */
  historyType: string;
  /** The feature under which the history lists its entries. Null if it depends on the request. */
  historyFeature: string | null;
  /** The name of the result. */
  product: string;
  /** The name in the team's list of usage, a key of `tools:ai`. Jobs on this computer use no quota. */
  usage: UsageLabel | null;
}

type UsageLabel = 'create' | 'edit' | 'upscale' | 'cutOut' | 'erase' | 'texture' | 'model' | 'video';

const imageEditTypes = Object.keys(IMAGE_EDIT_FEATURES);

export const AI_JOBS = {
  textToImage: {
    runsOn: 'server',
    routes: ['text-to-image'],
    rowType: 'text_to_image',
    otherTypes: ['text-to-image', 'texttoimage', 'txt2img'],
    teamType: 'team_text_to_image',
    historyType: 'TEXT_TO_IMAGE',
    historyFeature: null,
    product: PRODUCTS.imgCreate,
    usage: 'create',
  },
  imageEdit: {
    runsOn: 'server',
    routes: ['gemini-image', 'gpt-image-2.5'],
    rowType: 'imgEdit',
    otherTypes: imageEditTypes,
    teamType: 'team_img_edit',
    historyType: 'IMG2IMG',
    historyFeature: null,
    product: PRODUCTS.imgEdit,
    usage: 'edit',
  },
  bgRemove: {
    runsOn: 'server',
    routes: ['bg-remove'],
    rowType: 'bg_remove',
    otherTypes: [],
    teamType: 'team_bg_remove',
    historyType: 'BG_REMOVER',
    historyFeature: 'bg-remover',
    product: PRODUCTS.bgRemove,
    usage: 'cutOut',
  },
  magicErase: {
    runsOn: 'server',
    routes: ['magic-erase'],
    rowType: 'magic_erase',
    otherTypes: [],
    teamType: 'team_magic_erase',
    historyType: 'MAGIC_ERASE',
    historyFeature: 'magic-erase',
    product: PRODUCTS.magicErase,
    usage: 'erase',
  },
  upscale: {
    runsOn: 'server',
    routes: ['upscaler'],
    rowType: 'upscale',
    serverType: 'upscaler',
    otherTypes: [],
    teamType: 'team_upscaler',
    historyType: 'UPSCALE',
    historyFeature: 'upscaler',
    product: PRODUCTS.upscaler,
    usage: 'upscale',
  },
  texture: {
    runsOn: 'server',
    routes: ['texture'],
    rowType: 'texture',
    serverType: 'texture_extract',
    otherTypes: [],
    teamType: 'team_texture_extract',
    historyType: 'TEXTURE_EXTRACTION',
    historyFeature: 'texture-extraction',
    product: PRODUCTS.textureExtraction,
    usage: 'texture',
  },
  seamlessTexture: {
    runsOn: 'server',
    routes: ['seamless-texture'],
    rowType: 'seamless_texture',
    otherTypes: [],
    teamType: 'team_seamless_texture',
    historyType: 'SEAMLESS_TEXTURE',
    historyFeature: 'seamless-texture',
    product: PRODUCTS.seamlessTexture,
    usage: 'texture',
  },
  model: {
    runsOn: 'server',
    routes: ['3d'],
    rowType: 'threed',
    otherTypes: [],
    teamType: 'team_threed',
    historyType: 'THREED',
    historyFeature: 'threed',
    product: PRODUCTS.make3d,
    usage: 'model',
  },
  video: {
    runsOn: 'server',
    routes: ['video'],
    rowType: 'video',
    otherTypes: [],
    teamType: 'team_video',
    historyType: 'VIDEO',
    historyFeature: 'video',
    product: PRODUCTS.video,
    usage: 'video',
  },
  tiles: {
    runsOn: 'computer',
    routes: [],
    rowType: 'tile_manager',
    otherTypes: [],
    teamType: 'team_tile_manager',
    historyType: 'TILE_MANAGER',
    historyFeature: 'tile-manager',
    product: PRODUCTS.tileManager,
    usage: null,
  },
  localBgRemove: {
    runsOn: 'computer',
    routes: [],
    rowType: 'bg_remove_local',
    otherTypes: [],
    teamType: null,
    historyType: 'BG_REMOVER',
    historyFeature: 'bg-remover',
    product: PRODUCTS.bgRemove,
    usage: null,
  },
  localSeamless: {
    runsOn: 'computer',
    routes: [],
    rowType: 'seamless',
    otherTypes: [],
    teamType: null,
    historyType: 'SEAMLESS_PRO',
    historyFeature: 'seamless-texture',
    product: 'Seamless Pro',
    usage: null,
  },
} as const satisfies Readonly<Record<string, AiJob>>;

type KnownJob = (typeof AI_JOBS)[keyof typeof AI_JOBS];

/** Tables with this key must have an entry for every kind of job on the server. Otherwise they don't compile. */
export type AiRoute = KnownJob['routes'][number];

/** The routes of jobs that can run on team boards. */
export type TeamAiRoute = Extract<KnownJob, { teamType: string }>['routes'][number];

/** The names that the recipes of a team's history use: "upscaler" for "team_upscaler". */
export type TeamRecipeName = WithoutPrefix<KnownJob['teamType']>;
type WithoutPrefix<Type> = Type extends `team_${infer Name}` ? Name : never;

export const ALL_AI_JOBS: readonly AiJob[] = Object.values(AI_JOBS);

const jobsByType = new Map(ALL_AI_JOBS.flatMap((job) => typesOf(job).map((type) => [type, job] as const)));

/** Returns null for types that only newer versions know. */
export function aiJobOfType(type: unknown): AiJob | null {
  const word = typeof type === 'string' ? type.trim() : '';
  // Check the exact type first: "textToImage" is an image edit, but "texttoimage" is an old name of text-to-image.
  return jobsByType.get(word) ?? jobsByType.get(word.toLowerCase()) ?? null;
}

export function aiJobOfRoute(route: string): AiJob | null {
  return ALL_AI_JOBS.find(({ routes }) => routes.includes(route)) ?? null;
}

/** Returns all types that rows of this job can have. */
export function typesOf({ rowType, serverType = rowType, otherTypes, teamType }: AiJob): string[] {
  return [...new Set([rowType, serverType, ...otherTypes, ...(teamType ? [teamType] : [])])];
}
