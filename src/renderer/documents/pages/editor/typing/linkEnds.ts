/**
 * Ends links where their address ends. The editor links everything up to the next space, but Korean particles follow without
 * one: "https://example.com/oak를" can't be opened.
 */
import { createExtension } from '@blocknote/core';
import { Plugin } from 'prosemirror-state';
import { AddMarkStep } from 'prosemirror-transform';

/** Addresses can contain Korean words, for example "/wiki/한옥", but they don't begin within a Latin word or number. */
const TEXT_BEHIND = /(?:(?<=[a-z\d])[가-힣]+)?[,;]*$/i;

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
