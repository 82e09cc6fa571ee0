import type { Call, Refusal } from './form.ts';

/** What the card of a web page shows. */
export interface LinkPreview {
  /** Where the page was found in the end. */
  url: string;
  title: string;
  description: string;
  siteName: string;
  /** A small WebP picture: a window never loads one from the linked site. */
  imageDataUrl?: string;
}

export interface LinkCalls {
  'link:fetch-preview': Call<
    { url: string },
    { ok: true; preview: LinkPreview } | Refusal<'invalid_link_url' | 'link_preview_unavailable'>
  >;
  /** In the browser or the mail program of the system. */
  'link:open-external': Call<{ url: string }, { ok: true } | Refusal<'invalid_link_url' | 'link_open_failed'>>;
}
