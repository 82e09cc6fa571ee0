/** What a tour shows besides its panoramas: the menu and a notice. */

import { listOf } from '../records/looseValues.ts';
import {
  VR_PROJECT_DEFAULT_MENU_ENABLED,
  VR_PROJECT_DEFAULT_MENU_SHOW_SCENE_MENU,
  VR_PROJECT_DEFAULT_MENU_SHOW_TYPE_SELECTOR,
  VR_PROJECT_DEFAULT_NOTICE_ENABLED,
  VR_PROJECT_DEFAULT_NOTICE_TEXT,
} from './constants/vrProjectConstants.ts';
import type { VrProjectMenu, VrProjectNotice } from './model.ts';
import { isRecord, normalizeStrictBoolean, recordOf, storableCopy } from './values.ts';

export function normalizeVrProjectMenu(menu?: unknown): VrProjectMenu {
  const { enabled, showTypeSelector, showSceneMenu, links } = recordOf(menu);
  return {
    enabled: normalizeStrictBoolean(enabled, VR_PROJECT_DEFAULT_MENU_ENABLED),
    showTypeSelector: normalizeStrictBoolean(showTypeSelector, VR_PROJECT_DEFAULT_MENU_SHOW_TYPE_SELECTOR),
    showSceneMenu: normalizeStrictBoolean(showSceneMenu, VR_PROJECT_DEFAULT_MENU_SHOW_SCENE_MENU),
    links: listOf(links)
      .filter(isRecord)
      .map((link) => ({ ...recordOf(storableCopy(link)) })),
  };
}

/**
 * `html` is never made from `text`: it would be saved, and from then on hide every later change of the text. The editor
 * converts a notice that has only a text when it opens it.
 */
export function normalizeVrProjectNotice(notice?: unknown): VrProjectNotice {
  const { enabled, text, html, blocks } = recordOf(notice);
  return {
    enabled: normalizeStrictBoolean(enabled, VR_PROJECT_DEFAULT_NOTICE_ENABLED),
    text: typeof text === 'string' ? text : (vrNoticeTextFromBlocks(blocks) ?? VR_PROJECT_DEFAULT_NOTICE_TEXT),
    html: typeof html === 'string' ? html : '',
  };
}

/** The words of a notice in its older form, a list of styled blocks. */
export function vrNoticeTextFromBlocks(blocks: unknown): string | null {
  const lines = listOf(blocks)
    .map((block) => recordOf(block).text)
    .filter((text) => typeof text === 'string' && text.trim() !== '');
  return lines.length > 0 ? lines.join('\n') : null;
}
