/**
 * Ends links where their address ends. The editor links everything up to the next space, but Korean particles follow without
 * one: "https://example.com/oak를" can't be opened.
 */
import { createExtension } from '@blocknote/core';
import { Plugin } from 'prosemirror-state';
import { AddMarkStep } from 'prosemirror-transform';

/** Addresses can end with Korean words, for example "/wiki/한옥" or "/wiki/LG전자", so only particles are left out. */
const TEXT_BEHIND =
  /(?:(?<=[a-z\d])(?:[을를이가은는의에로와과도만랑요]|으로|에서|까지|부터|라고|하고|예요|입니다)+)?[,;]*$/i;

export const linkEnds = createExtension(() => ({
  key: 'linkEnds',
  prosemirrorPlugins: [
    new Plugin({
      appendTransaction(transactions, _before, { doc, tr: change }) {
        for (const step of transactions.flatMap(({ steps }) => steps)) {
          if (!(step instanceof AddMarkStep) || step.mark.type.name !== 'link' || step.to > doc.content.size) continue;
          const { from, to, mark } = step;
          const { href } = mark.attrs;
          const text = doc.textBetween(from, to);
          const { length } = TEXT_BEHIND.exec(text)?.[0] ?? '';
          // Links with another text are created by the user.
          if (length === 0 || !href.endsWith(text)) continue;
          change.removeMark(from, to, mark);
          change.addMark(from, to - length, mark.type.create({ ...mark.attrs, href: href.slice(0, -length) }));
        }
        return change.docChanged ? change : null;
      },
    }),
  ],
}));
