import { OFFICE_DESKTOP_FLAG } from '../../../shared/office/officeDesktopSwitch.ts';
import { aiFeature } from '../../ai/board/aiFeature.tsx';
import { layersFeature } from '../../ai/layers/layersFeature.tsx';
import { coreFeature } from '../../board/coreFeature.ts';
import type { BoardFeature } from '../../board/features.ts';
import { isFlagOn } from '../../bridge/index.ts';
import { officeFeature } from '../../documents/office/board/officeFeature.ts';
import { pageFeature } from '../../documents/pages/card/pageFeature.tsx';
import { sheetFeature } from '../../documents/sheets/card/sheetFeature.ts';
import { slideFeature } from '../../documents/slides/board/slideFeature.ts';
import { imageEditorFeature } from '../../imageEditor/board/imageEditorFeature.ts';
import { libraryFeature } from '../../library/board/libraryFeature.tsx';
import { fileFeature } from '../../library/files/fileFeature.tsx';
import { photoFeature } from '../../project/photos/WaitingPhotos.tsx';
import { reviewFeature } from '../../sharing/reviews/reviewFeature.ts';

/** All features of boards in the main window, in the order of the toolbar and the menus. */
export const BOARD_FEATURES: readonly BoardFeature[] = [
  coreFeature,
  pageFeature,
  sheetFeature,
  slideFeature,
  ...(isFlagOn(OFFICE_DESKTOP_FLAG) ? [officeFeature] : []),
  libraryFeature,
  fileFeature,
  reviewFeature,
  photoFeature,
  aiFeature,
  layersFeature,
  imageEditorFeature,
];
