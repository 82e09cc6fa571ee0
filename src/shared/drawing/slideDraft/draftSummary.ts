/** One AI slide draft of a board, as the list of drafts answers it. */
export interface MarkupAiDraftSummary {
  /** The document that the draft belongs to; null for a draft of a new one. */
  documentId: string | null;
  /** The page of which the draft is a revised version. */
  afterPageId: string | null;
  id: string;
  title: string;
  clientName: string;
  pageCount: number;
  createdAt: string | null;
  /** Another session is opening the draft right now. */
  busy: boolean;
}
