/**
 * All AI tools, in the order of the menus. To add one, write its request in `tools/`, its page in `pages/`, and its
 * entry here; `tools/registry.ts` explains the fields.
 */
import {
  Armchair,
  Box,
  BrickWall,
  Eraser,
  Film,
  Grid2x2,
  ImageMinus,
  Layers2,
  Mountain,
  PaintRoller,
  Palette,
  Proportions,
  Scaling,
  SlidersHorizontal,
  Sparkles,
  SquareDashedMousePointer,
  SwatchBook,
} from 'lucide-react';
import type { ComponentType } from 'react';
import { AI_JOBS } from '../../shared/ai/aiJobTable.ts';
import type { PlainRecord } from '../../shared/board/model.ts';
import { recordOf } from '../../shared/records/looseValues.ts';
import { showPanel } from '../board/screen/sidePanel.ts';
import { askForSettings } from '../board/toolbar/actionSettings.ts';
import { loadOnDemand } from '../platform/pages/loadOnDemand.tsx';
import { openWithPicture } from './board/openWithPicture.ts';
import { runTool } from './board/runTool.ts';
import { CONCEPT_TOOL, restoreConcept, submitConcept } from './concept/submitConcept.ts';
import { openToolWith } from './kit/page/openToolWith.ts';
import { REGION_TOOL } from './regions/regionSettings.ts';
import { restoreRegionEdit, submitRegionEdit } from './regions/request/submitRegionEdit.ts';
import { readCreateSettings, restoreCreate, submitCreate, usesReferences } from './tools/create.ts';
import { submitCutOut } from './tools/cutOut.ts';
import { restoreErase, submitErase } from './tools/erase.ts';
import { restoreModel, submitModel } from './tools/model.ts';
import type { AiTool, DockPanelProps, SelectedPicture } from './tools/registry.ts';
import { restoreStylize, submitStylize } from './tools/stylize.ts';
import { restoreTexture, submitSeamless, submitTexture } from './tools/texture.ts';
import { restoreTiles, submitTiles } from './tools/tiles.ts';
import type { Restore } from './tools/tool.ts';
import { restoreUpscale, submitUpscale } from './tools/upscale.ts';
import { readVideoSettings, restoreVideo, submitVideo } from './tools/video.ts';
import { restoreVisualizer, submitVisualizer } from './visualizer/submitVisualizer.ts';

/**
 * The panel is a named export, while the loader must resolve to an object with a `default`
 * component, so the import is rewrapped. The specifier stays a literal inside the function, which
 * lets the bundler split the panel into its own chunk.
 */
const UpscalePanel = loadOnDemand(async () => ({ default: (await import('./board/UpscalePanel.tsx')).UpscalePanel }));
const ModelPanel = loadOnDemand(async () => ({ default: (await import('./models/ModelPanel.tsx')).ModelPanel }));

/** While the panel is being loaded, the dock shows only the menu of tools. */
const dockPanel = (load: () => Promise<{ default: ComponentType<DockPanelProps> }>) =>
  loadOnDemand(load, ({ menu }) => menu);
/**
 * These docks go through `dockPanel` rather than plain `loadOnDemand`, because they receive `menu`
 * as a prop and can show it as their placeholder. A dock loaded without it would lack the tool
 * menu until its chunk arrives.
 */
const CreateDock = dockPanel(async () => ({ default: (await import('./board/dock/CreateDock.tsx')).CreateDock }));
const UpscaleDock = dockPanel(async () => ({ default: (await import('./board/dock/UpscaleDock.tsx')).UpscaleDock }));
const CutOutDock = dockPanel(async () => ({ default: (await import('./board/dock/CutOutDock.tsx')).CutOutDock }));
const VideoDock = dockPanel(async () => ({ default: (await import('./board/dock/VideoDock.tsx')).VideoDock }));
const RegionDock = dockPanel(async () => ({ default: (await import('./regions/RegionDock.tsx')).RegionDock }));
const PresetDock = dockPanel(async () => ({ default: (await import('./board/dock/PresetDock.tsx')).PresetDock }));
const AdjustDock = dockPanel(async () => ({ default: (await import('./board/dock/AdjustDock.tsx')).AdjustDock }));
const PerspectiveDock = dockPanel(async () => ({
  default: (await import('./board/dock/PerspectiveDock.tsx')).PerspectiveDock,
}));

/**
 * A picture without `made` falls back to an empty string, which is not in the list, so an ordinary
 * photo gives false. A picture with `made.tool` equal to 'seamless' gives true.
 */
const isTexture = ({ made }: SelectedPicture) => ['texture', 'seamless', 'tiles'].includes(made?.tool ?? '');

/** Opens the page of a tool that needs more room than the board offers. Its results are placed beside the picture. */
function openPageOf(tool: string) {
  // The tool is bound when the table is built, the picture only when the handler runs. `void`
  // drops the promise, so callers get nothing to wait for. `openToolWith` receives the node of the
  // item, not the item itself.
  return ({ canvas, item }: SelectedPicture) => void openToolWith(canvas, item.node, tool);
}

/** For tools that create their results in the window. */
const restoreSettings: Restore = ({ options }) => recordOf(options.settings) as PlainRecord;

/**
 * The table is evaluated when the module loads, so the panels, docks and helpers that it refers to
 * directly must be initialized above it. Its order is independent of `dock.order`: the region tool
 * stands third here but has dock order 8, while upscale comes later with order 2. Dock orders run
 * from 1 to 8 without duplicates. History types may overlap: 'IMG2IMG' belongs to both the region
 * tool and the material visualizer, and only their `historyFeatures` tell the two apart.
 */
export const AI_TOOLS: readonly AiTool[] = [
  {
    id: 'create',
    label: 'tools:ai.create',
    icon: Sparkles,
    submit: submitCreate,
    historyTypes: [AI_JOBS.textToImage.historyType, 'CREATION'],
    products: ['imgCreate'],
    restore: restoreCreate,
    // The inner call reaches the imported function, not this property, so it does not recurse.
    // That function expects settings that `readCreateSettings` has already interpreted, so raw
    // settings must pass through it first.
    usesReferences: (settings) => usesReferences(readCreateSettings(settings)),
    takesNoPicture: true,
    // The import is wrapped in a function, so the page module is requested only when `page` is
    // called. A static import here would pull the pages into the chunk of this table.
    page: () => import('./pages/TextToImagePage.tsx'),
    dock: { order: 1, Panel: CreateDock },
  },
  {
    id: CONCEPT_TOOL,
    label: 'common:conceptToImage.title',
    icon: Armchair,
    submit: submitConcept,
    // The captured view has the same settings as its results, but only results contain the pictures of the structure.
    canRepeat: ({ structureLock }) => structureLock !== undefined,
    historyTypes: ['CONCEPT_TO_IMAGE', 'CONCEPT2IMG'],
    products: ['interiorGenerate', 'archGenerate'],
    restore: restoreConcept,
    takesNoPicture: true,
    // Like 'create', this tool takes no picture and therefore has no toolbar entry, whose handlers
    // start from a selected one. It has no dock either.
    page: () => import('./concept/ConceptPage.tsx'),
  },
  {
    id: REGION_TOOL,
    label: 'tools:ai.detailEdit',
    icon: SquareDashedMousePointer,
    submit: submitRegionEdit,
    historyTypes: ['IMG2IMG'],
    historyFeatures: ['detail-edit'],
    historyFilters: { historyFeature: 'detail-edit', includeLegacyHistoryOptionFallback: true },
    products: ['interiorEdit', 'archEdit'],
    restore: restoreRegionEdit,
    needsBoard: true,
    // The toolbar entry below passes the same constant that serves as the id, so the two cannot
    // drift apart when the id changes.
    page: () => import('./regions/RegionEditPage.tsx'),
    toolbar: { group: 'change', run: openPageOf(REGION_TOOL) },
    dock: { order: 8, Panel: RegionDock },
  },
  {
    id: 'materialVisualizer',
    label: 'tools:ai.materialVisualizer',
    icon: PaintRoller,
    submit: submitVisualizer,
    // Previews are drawn in the window. Only results of the AI contain the region that was sent.
    canRepeat: ({ region }) => region !== undefined,
    historyTypes: ['MATERIAL_VISUALIZER', 'IMG2IMG'],
    historyFeatures: ['material-visualizer'],
    historyFilters: { historyFeature: 'material-visualizer' },
    products: ['selectAndChange'],
    restore: restoreVisualizer,
    page: () => import('./visualizer/VisualizerPage.tsx'),
    toolbar: { group: 'change', run: openPageOf('materialVisualizer') },
  },
  {
    id: 'stylise',
    label: 'tools:ai.stylise',
    icon: Palette,
    submit: submitStylize,
    historyTypes: ['IMG2STYLE'],
    products: ['interiorPreset', 'archPreset'],
    restore: restoreStylize,
    // Unlike the handlers made by `openPageOf`, the toolbar handler below ignores the picture it
    // is given and only shows the side panel with the styles.
    page: () => import('./pages/StylizerPage.tsx'),
    toolbar: { group: 'change', run: () => showPanel('styles') },
    dock: { order: 4, Panel: PresetDock },
  },
  {
    id: 'upscale',
    label: 'tools:ai.upscale',
    icon: Scaling,
    submit: submitUpscale,
    historyTypes: [AI_JOBS.upscale.historyType],
    restore: restoreUpscale,
    // `askForSettings` is called once, while the table is built, and what it returns becomes the
    // handler. `UpscalePanel` must therefore already be defined at that point.
    page: () => import('./pages/UpscalerPage.tsx'),
    toolbar: { group: 'adjust', run: askForSettings(UpscalePanel) },
    dock: { order: 2, Panel: UpscaleDock },
  },
  {
    id: 'cutOut',
    label: 'tools:ai.cutOut',
    icon: ImageMinus,
    submit: submitCutOut,
    historyTypes: [AI_JOBS.bgRemove.historyType],
    // The toolbar handler below goes straight to `runTool`, without a panel or page in between.
    // The string it passes repeats the id of this entry, so both must change together.
    page: () => import('./pages/CutOutPage.tsx'),
    toolbar: { group: 'adjust', run: ({ canvas, item }) => runTool(canvas, item, 'cutOut') },
    dock: { order: 3, Panel: CutOutDock },
  },
  {
    id: 'erase',
    label: 'tools:ai.erase',
    icon: Eraser,
    submit: submitErase,
    historyTypes: [AI_JOBS.magicErase.historyType],
    restore: restoreErase,
    // Only a layer keeps the size of a large photo.
    needsBoard: true,
    page: () => import('./pages/ErasePage.tsx'),
    toolbar: {
      group: 'change',
      // The ids exist only once `openWithPicture` supplies them, so the stage is built in a
      // callback. They are spread after `kind`, and a key of that name among them would replace
      // 'erase'.
      run: (picture) => openWithPicture(picture, (ids) => ({ kind: 'erase', ...ids })),
    },
  },
  {
    id: 'retouch',
    label: 'tools:ai.retouch',
    icon: SlidersHorizontal,
    historyTypes: ['TOOL_ADJUST'],
    products: ['adjust'],
    restore: restoreSettings,
    // This entry has no `submit`, and its `restore` is the shared `restoreSettings`, which takes
    // the settings from the stored options as they are, without a reader specific to the tool.
    page: () => import('./pages/RetouchPage.tsx'),
    toolbar: { group: 'adjust', run: openPageOf('retouch') },
    dock: { order: 6, Panel: AdjustDock },
  },
  {
    id: 'perspective',
    label: 'tools:ai.perspective',
    icon: Proportions,
    historyTypes: ['TOOL_PERSPECTIVE'],
    restore: restoreSettings,
    page: () => import('./pages/PerspectivePage.tsx'),
    toolbar: { group: 'adjust', run: openPageOf('perspective') },
    dock: { order: 7, Panel: PerspectiveDock },
  },
  {
    id: 'texture',
    label: 'tools:ai.texture',
    icon: SwatchBook,
    submit: submitTexture,
    historyTypes: [AI_JOBS.texture.historyType],
    restore: restoreTexture,
    changesFraming: true,
    // The toolbar condition negates `isTexture`. A photo with no `made` value is offered this
    // tool, whereas a picture made by 'tiles' is not.
    page: () => import('./pages/TexturePage.tsx'),
    toolbar: { group: 'make', isFor: (picture) => !isTexture(picture), run: openPageOf('texture') },
  },
  {
    id: 'seamless',
    label: 'tools:ai.seamless',
    icon: Grid2x2,
    submit: submitSeamless,
    historyTypes: [AI_JOBS.seamlessTexture.historyType, AI_JOBS.localSeamless.historyType],
    // The toolbar condition is narrower than `isTexture`: it accepts results of 'texture' but not
    // those of 'seamless' or 'tiles', so a seamless result is not offered the same step again.
    page: () => import('./pages/SeamlessPage.tsx'),
    // An extracted texture may still have seams.
    toolbar: { group: 'make', isFor: ({ made }) => made?.tool === 'texture', run: openPageOf('seamless') },
  },
  {
    id: 'tiles',
    label: 'tools:ai.tiles',
    icon: BrickWall,
    submit: submitTiles,
    historyTypes: [AI_JOBS.tiles.historyType],
    restore: restoreTiles,
    changesFraming: true,
    needsBoard: true,
    page: () => import('./pages/TilesPage.tsx'),
    resultActions: [
      {
        label: 'tools:texture.saveBump',
        icon: Mountain,
        // The module with the map code is imported on the first click, and later clicks reuse the
        // loaded module. The returned promise settles with the outcome of `saveBumpMap`, so a
        // failed import rejects it too.
        run: async ({ assets, assetId, name }) =>
          (await import('./textures/materialMaps.ts')).saveBumpMap(assets, assetId, name),
      },
    ],
    toolbar: { group: 'make', run: openPageOf('tiles') },
  },
  {
    id: 'pbr',
    label: 'tools:ai.pbr',
    icon: Layers2,
    historyTypes: ['PBR_TEXTURE', 'PBR'],
    needsBoard: true,
    // This condition is the exact opposite of the one for 'texture', so a picture is offered one
    // of the two tools and never both. A result of 'seamless' gets 'pbr', a plain photo gets
    // 'texture'.
    page: () => import('./pages/MaterialMapsPage.tsx'),
    toolbar: { group: 'make', isFor: isTexture, run: openPageOf('pbr') },
  },
  {
    id: 'model',
    label: 'tools:ai.model',
    icon: Box,
    submit: submitModel,
    historyTypes: [AI_JOBS.model.historyType],
    restore: restoreModel,
    page: () => import('./pages/ModelPage.tsx'),
    toolbar: { group: 'make', run: askForSettings(ModelPanel) },
  },
  {
    id: 'video',
    label: 'tools:ai.video',
    icon: Film,
    submit: submitVideo,
    historyTypes: [AI_JOBS.video.historyType, 'VIDEO_GENERATION'],
    products: ['video'],
    restore: restoreVideo,
    // Here the mode decides, not the presence of references: settings that list some but have
    // another mode give false.
    usesReferences: (settings) => readVideoSettings(settings).mode === 'references',
    page: () => import('./pages/VideoPage.tsx'),
    toolbar: { group: 'make', run: openPageOf('video') },
    dock: { order: 5, Panel: VideoDock },
  },
];
