import type { Call, Refusal } from './form.ts';

/** The data of the card that shows a link. */
export interface LinkPreview {
  /** The address of the page after all redirects. */
  url: string;
  title: string;
  description: string;
  siteName: string;
  /** A small WebP image, because windows must not load images from the linked site. */
  imageDataUrl?: string;
}

export interface LinkCalls {
  'link:fetch-preview': Call<
    { url: string },
    { ok: true; preview: LinkPreview } | Refusal<'invalid_link_url' | 'link_preview_unavailable'>
  >;
  /** Opens the link in the system's browser or mail program. */
  'link:open-external': Call<{ url: string }, { ok: true } | Refusal<'invalid_link_url' | 'link_open_failed'>>;
}
