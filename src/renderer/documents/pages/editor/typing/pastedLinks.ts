/**
 * Ends pasted links at the end of their line. The editor turns pasted addresses into links, but it doesn't recognize line
 * breaks: two addresses below each other became one broken link. It does stop at a space, so this adds one.
 */
import { createExtension } from '@blocknote/core';
import { Fragment, type Node, Slice } from 'prosemirror-model';
import { Plugin } from 'prosemirror-state';

const ENDS_WITH_ADDRESS = /(https?:\/\/|www\.)\S+$/i;

export const endLinksAtLineBreaks = createExtension(() => ({
  key: 'endLinksAtLineBreaks',
  prosemirrorPlugins: [
    new Plugin({
      props: {
        transformPasted: ({ content, openStart, openEnd }) => new Slice(withSpaces(content), openStart, openEnd),
      },
    }),
  ],
}));

function withSpaces(content: Fragment): Fragment {
  const nodes = content.content.flatMap((node, index): Node[] => {
    if (!node.isText) return [node.copy(withSpaces(node.content))];
    const isBeforeBreak = content.maybeChild(index + 1)?.type.name === 'hardBreak';
    return isBeforeBreak && ENDS_WITH_ADDRESS.test(node.text ?? '') ? [node, node.type.schema.text(' ')] : [node];
  });
  return Fragment.fromArray(nodes);
}
