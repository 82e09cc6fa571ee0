/** An AI slide draft in the list of drafts of a board. */
export interface MarkupAiDraftSummary {
  /** The document to which the draft belongs, or null if it is for a new document. */
  documentId: string | null;
  /** The page of which the draft is a revised version. */
  afterPageId: string | null;
  id: string;
  title: string;
  clientName: string;
  pageCount: number;
  createdAt: string | null;
  /** True while another session is opening the draft. */
  busy: boolean;
}
