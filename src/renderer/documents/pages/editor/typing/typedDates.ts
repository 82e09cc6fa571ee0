/**
 * Keeps the numbers of typed dates such as "2027. 1. 5." and "12. 3." as text. The editor would turn them into list
 * items. Below a list, these continue its numbers, so that the date would become "4. 1. 5.". Surcharges such as
 * "+ 10%" keep their sign for the same reason, and so do amounts such as "- 500,000": as a bullet, the minus would be lost.
 */
import { createExtension } from '@blocknote/core';
import type { ResolvedPos } from 'prosemirror-model';
import { type EditorState, Plugin, type Transaction } from 'prosemirror-state';

const FIRST_YEAR = 1_000;
/** Text that can only be an amount of money. Smaller numbers such as "- 2,380mm" are ordinary bullets. */
const AMOUNT = /^(?:[₩$€]\d{1,3},\d{3}|\d{3},\d{3}|\d{1,3},\d{3},\d{3})$/;
/** Text that the editor could take for the start of a list or heading. */
const SIGNS = /^[^\p{L}\s`]\S*$/u;

/** Text between two signs for bold or italic words, with a space at its start or end, as in "600 * 1200 * 18T". */
const SPACED_MARK = /(?:^|\s)([*_~`]{1,2})(?:\s[^*_~`]*|[^*_~`]*\s)\1$/;
const corrected = new WeakSet<Plugin>();

/**
 * The editor also creates list items at Enter. It would take "31." for the start of a list and remove it. Only code blocks can
 * begin like this.
 */
function keepLinesAtEnter(plugin: Plugin): void {
  const { handleTextInput } = plugin.props;
  if (!('isInputRules' in plugin.spec) || !handleTextInput || corrected.has(plugin)) return;
  corrected.add(plugin);
  plugin.props.handleTextInput = function (view, from, to, text, insert) {
    const isCode = view.state.selection.$from.parent.textContent.startsWith('```');
    return (text !== '\n' || isCode) && handleTextInput.call(this, view, from, to, text, insert);
  };
}

export const typedDates = createExtension(() => {
  /** The latest list item that was typed, for example as "- " or "1. ". */
  let typedItem: { id: unknown; mark: string } | null = null;
  return {
    key: 'typedDates',
    runsBefore: ['numbered-list-item-shortcuts', 'bullet-list-item-shortcuts'],
    prosemirrorPlugins: [
      new Plugin({
        view({ state }) {
          state.plugins.forEach(keepLinesAtEnter);
          return {};
        },
        // The editor also creates list items when the input method finishes a syllable. If the user deletes the first
        // syllable after "2027. ", this would remove the year.
        filterTransaction(change, { plugins, selection: { $from } }) {
          const isAfterSpace = $from.parent.textContent[$from.parentOffset - 1] === ' ';
          const isWithoutText = (plugin: Plugin) =>
            'isInputRules' in plugin.spec && change.getMeta(plugin)?.text === '';
          return !isAfterSpace || !plugins.some(isWithoutText);
        },
        props: {
          handleKeyDown({ state, dispatch }, { key }) {
            const { $from, empty } = state.selection;
            const { textContent } = $from.parent;
            const isDate =
              isNumberedItem($from) && /^\d+\.$/.test(textContent) && $from.parentOffset === textContent.length;
            const mark = typedItem?.id === $from.node(-1)?.attrs.id ? typedItem?.mark : undefined;
            // The line is a date such as "1. 5.", and the next one must not become another item.
            if (key === 'Enter' && empty && isDate && mark) dispatch(withTypedMark(state, `${mark} `, state.tr));
            return false;
          },
          handleDOMEvents: {
            compositionend(view) {
              // Changing the block earlier would repeat the syllable.
              setTimeout(() => {
                const { state, dispatch } = view;
                const { $from } = state.selection;
                const mark = typedItem?.id === $from.node(-1)?.attrs.id ? typedItem?.mark : undefined;
                const isDate = isNumberedItem($from) && /^\d+\.[^\d.\s]/.test($from.parent.textContent);
                if (isDate && mark && mark !== '-') dispatch(withTypedMark(state, `${mark} `, state.tr));
              });
              return false;
            },
          },
          handleTextInput({ state, dispatch, composing }, from, to, text) {
            const { $from } = state.selection;
            const before = $from.parent.textContent.slice(0, $from.parentOffset).trimStart();
            const id = $from.node(-1).attrs.id;
            const mark = typedItem?.id === id ? typedItem?.mark : undefined;
            if (/[*_~`]/.test(text) && SPACED_MARK.test(before + text)) {
              dispatch(state.tr.insertText(text, from, to));
              return true;
            }
            if (mark === '-' && AMOUNT.test(before + text) && isFirstBullet($from)) {
              dispatch(withTypedMark(state, '- ', state.tr.insertText(text, from, to)));
              return true;
            }
            const isNumber = /^\d+\.$/.test(before);
            const isNewItem = isNumberedItem($from) && $from.parentOffset === $from.parent.content.size;
            if (mark && mark !== '-' && isNewItem && isNumber && /^[^\d.]/.test(text) && !composing) {
              // The number of the item was the month of a date such as "1. 11." or "1. 11.(Mon)".
              dispatch(withTypedMark(state, `${mark} `, state.tr.insertText(text, from, to)));
              return true;
            }
            if (text !== ' ') return false;
            const isCallout = $from.parent.type.name === 'callout' && SIGNS.test(before);
            if (before === '+' || isCallout || (isNumber && !startsListItem(Number.parseInt(before, 10), $from))) {
              dispatch(state.tr.insertText(text, from, to));
              return true;
            }
            if (isNumber || before === '-') typedItem = { id, mark: before };
            return false;
          },
        },
      }),
    ],
  };
});

/** Converts the list item with the cursor to a paragraph that begins with the text that had created the item. */
function withTypedMark({ selection, schema }: EditorState, mark: string, change: Transaction): Transaction {
  const start = selection.$from.start();
  return change.setNodeMarkup(start - 1, schema.nodes.paragraph).insertText(mark, start);
}

const isNumberedItem = ({ parent }: ResolvedPos) => parent.type.name === 'numberedListItem';

/** Below another bullet, the user is writing a list. */
function isFirstBullet(place: ResolvedPos): boolean {
  const above = place.index(-2) > 0 ? place.node(-2).child(place.index(-2) - 1).firstChild : null;
  return place.parent.type.name === 'bulletListItem' && above?.type.name !== 'bulletListItem';
}

function startsListItem(number: number, place: ResolvedPos): boolean {
  const next = numberAfterListAbove(place);
  // Many users type the number that a new item already shows.
  if (isNumberedItem(place)) return number === (next ?? (place.parent.attrs.start || 1));
  // Checkboxes, callouts and other blocks would lose their type.
  if (place.parent.type.name !== 'paragraph' || number >= FIRST_YEAR) return false;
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
