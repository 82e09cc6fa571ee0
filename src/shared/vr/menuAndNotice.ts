/** Normalizes the menu and the notice of a tour. */

import { listOf } from '../records/looseValues.ts';
import {
  VR_PROJECT_DEFAULT_MENU_ENABLED,
  VR_PROJECT_DEFAULT_MENU_SHOW_SCENE_MENU,
  VR_PROJECT_DEFAULT_MENU_SHOW_TYPE_SELECTOR,
  VR_PROJECT_DEFAULT_NOTICE_ENABLED,
  VR_PROJECT_DEFAULT_NOTICE_TEXT,
} from './constants/vrProjectConstants.ts';
import type { VrProjectMenu, VrProjectNotice } from './model.ts';
import { isObject, normalizeStrictBoolean, objectOf, storableCopy } from './values.ts';

export function normalizeVrProjectMenu(menu?: unknown): VrProjectMenu {
  const { enabled, showTypeSelector, showSceneMenu, links } = objectOf(menu);
  return {
    enabled: normalizeStrictBoolean(enabled, VR_PROJECT_DEFAULT_MENU_ENABLED),
    showTypeSelector: normalizeStrictBoolean(showTypeSelector, VR_PROJECT_DEFAULT_MENU_SHOW_TYPE_SELECTOR),
    showSceneMenu: normalizeStrictBoolean(showSceneMenu, VR_PROJECT_DEFAULT_MENU_SHOW_SCENE_MENU),
    links: listOf(links)
      .filter(isObject)
      .map((link) => ({ ...objectOf(storableCopy(link)) })),
  };
}

/**
 * `html` must not be created from `text` here. It would be saved and then hide all later changes to the text. The
 * editor converts notices that only have text.
 */
export function normalizeVrProjectNotice(notice?: unknown): VrProjectNotice {
  const { enabled, text, html, blocks } = objectOf(notice);
  return {
    enabled: normalizeStrictBoolean(enabled, VR_PROJECT_DEFAULT_NOTICE_ENABLED),
    text: typeof text === 'string' ? text : (vrNoticeTextFromBlocks(blocks) ?? VR_PROJECT_DEFAULT_NOTICE_TEXT),
    html: typeof html === 'string' ? html : '',
  };
}

/** Returns the text of an older notice, which consists of styled blocks. */
export function vrNoticeTextFromBlocks(blocks: unknown): string | null {
  const lines = listOf(blocks)
    .map((block) => objectOf(block).text)
    .filter((text) => typeof text === 'string' && text.trim() !== '');
  return lines.length > 0 ? lines.join('\n') : null;
}
