import { createReactInlineContentSpec } from '@blocknote/react';
import { PAGE_INLINE_IMAGE_TYPE } from '../../../../../shared/pages/pageBlocks.ts';
import styles from './InlineImage.module.css';
import { usePagePicture } from './pagePictures.ts';

/** An image within a line of text. */
export const inlineImage = createReactInlineContentSpec(
  {
    type: PAGE_INLINE_IMAGE_TYPE,
    propSchema: { url: { default: '' }, name: { default: '' }, previewWidth: { default: undefined, type: 'number' } },
    content: 'none',
  },
  {
    render: ({ inlineContent: { props } }) => <InlineImage {...props} />,
    // The image is still loading when the copied content is created. Without the <span>, the editor would paste an image
    // block, and a seal would move below the name that it belongs to.
    toExternalHTML: ({ inlineContent: { props } }) => (
      <span>
        <img src={props.url} alt={props.name} width={props.previewWidth} />
      </span>
    ),
  },
);

function InlineImage({ url, name, previewWidth }: { url: string; name: string; previewWidth?: number | undefined }) {
  const address = usePagePicture(url);
  if (!address) return <span data-loading-image />;
  return <img className={styles.picture} src={address} alt={name} width={previewWidth} />;
}
