/**
 * Keeps the numbers of typed dates such as "2027. 1. 5." and "12. 3." as text. The editor would turn them into list
 * items. Below a list, these continue its numbers, so that the date would become "4. 1. 5.". Surcharges such as
 * "+ 10%" keep their sign for the same reason, and so do amounts such as "- 500,000": as a bullet, the minus would be lost.
 */
import { createExtension } from '@blocknote/core';
import type { ResolvedPos } from 'prosemirror-model';
import { Plugin } from 'prosemirror-state';

const FIRST_YEAR = 1_000;
/** Text that can only be an amount of money. Smaller numbers such as "- 2,380mm" are ordinary bullets. */
const AMOUNT = /^(?:[₩$€]\d{1,3},\d{3}|\d{3},\d{3}|\d{1,3},\d{3},\d{3})$/;

export const typedDates = createExtension(() => {
  /** The block whose bullet was typed as "- ". */
  let dashedBlock: unknown = null;
  return {
    key: 'typedDates',
    runsBefore: ['numbered-list-item-shortcuts', 'bullet-list-item-shortcuts'],
    prosemirrorPlugins: [
      new Plugin({
        props: {
          handleTextInput({ state, dispatch }, from, to, text) {
            const { $from } = state.selection;
            const before = $from.parent.textContent.slice(0, $from.parentOffset).trimStart();
            if (text === ' ' && before === '-') dashedBlock = $from.node(-1).attrs.id;
            if (AMOUNT.test(before + text) && isDashedBullet($from, dashedBlock)) {
              const start = $from.start();
              const withText = state.tr.insertText(text, from, to);
              dispatch(withText.setNodeMarkup(start - 1, state.schema.nodes.paragraph).insertText('- ', start));
              return true;
            }
            const [, digits] = /^(\d+)\.$/.exec(before) ?? [];
            const isKept = before === '+' || (digits && !startsListItem(Number(digits), $from));
            if (text !== ' ' || !isKept) return false;
            dispatch(state.tr.insertText(text, from, to));
            return true;
          },
        },
      }),
    ],
  };
});

/** Below another bullet, the user is writing a list. */
function isDashedBullet(place: ResolvedPos, dashedBlock: unknown): boolean {
  const above = place.index(-2) > 0 ? place.node(-2).child(place.index(-2) - 1).firstChild : null;
  const isBullet = place.parent.type.name === 'bulletListItem' && above?.type.name !== 'bulletListItem';
  return isBullet && place.node(-1).attrs.id === dashedBlock;
}

function startsListItem(number: number, place: ResolvedPos): boolean {
  if (number >= FIRST_YEAR) return false;
  const next = numberAfterListAbove(place);
  return next === null || number === next || number === 1;
}

/** Returns null if there is no numbered list directly above. */
function numberAfterListAbove(place: ResolvedPos): number | null {
  const siblings = place.node(-2);
  let next: number | null = null;
  let items = 0;
  for (let index = place.index(-2) - 1; index >= 0; index--) {
    const item = siblings.child(index).firstChild;
    if (item?.type.name !== 'numberedListItem') break;
    items += 1;
    next = Number(item.attrs.start ?? 1) + items;
  }
  return next;
}
