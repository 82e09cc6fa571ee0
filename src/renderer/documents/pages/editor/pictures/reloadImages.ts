import { createExtension } from '@blocknote/core';
import { MISSING_IMAGE } from './pagePictures.ts';

/**
 * Loads missing images again when the connection is back. Otherwise, the page would show gaps until it is opened again, as
 * if somebody had deleted its images.
 */
export const reloadImages = createExtension(({ editor }) => ({
  key: 'reloadImages',
  mount({ dom, signal }) {
    async function reload(element: HTMLElement): Promise<void> {
      const image = element.querySelector('img');
      if (!image || (image.src && image.src !== MISSING_IMAGE)) return;
      const address = await editor.resolveFileUrl?.(element.dataset.url ?? '');
      if (address) image.src = address;
    }
    const reloadAll = () => {
      for (const element of dom.querySelectorAll<HTMLElement>('[data-url]')) {
        reload(element).catch((error) => console.warn('[pages] an image could not be loaded again:', error));
      }
    };
    addEventListener('online', reloadAll, { signal });
  },
}));
