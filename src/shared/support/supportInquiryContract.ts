/** The messages between the account screens and the support team. Lengths are in UTF-16 code units. */
import { z } from 'zod';
import { canonicalTime, uuid, wholeNumber } from '../records/shapes.ts';

export const SUPPORT_INQUIRY_CATEGORIES = Object.freeze([
  'account_access',
  'product_issue',
  'data_privacy',
  'partnership',
  'other',
] as const);
export const SUPPORT_INQUIRY_STATUSES = Object.freeze([
  'new',
  'in_review',
  'awaiting_user',
  'resolved',
  'closed',
] as const);
export const SUPPORT_SUBJECT_MAX_LENGTH = 120;
export const SUPPORT_MESSAGE_MAX_LENGTH = 4_000;
/** The server returns only the newest ones. Longer lists are rejected. */
export const MAX_LISTED_INQUIRIES = 20;
export const MAX_LISTED_MESSAGES = 50;

const category = z.enum(SUPPORT_INQUIRY_CATEGORIES);
const status = z.enum(SUPPORT_INQUIRY_STATUSES);
const subject = z.string().min(1).max(SUPPORT_SUBJECT_MAX_LENGTH);
const body = z.string().min(1).max(SUPPORT_MESSAGE_MAX_LENGTH);
const version = wholeNumber(1);

/** If a request is repeated with the same key, the server returns the first response and doesn't execute it again. */
export const newSupportInquiry = z.strictObject({ category, subject, body, requestKey: uuid });
export const newSupportMessage = z.strictObject({ inquiryId: uuid, body, requestKey: uuid });
export const supportInquiryChoice = z.strictObject({ inquiryId: uuid });

const inquiry = z.strictObject({
  id: uuid,
  category,
  status,
  subject,
  createdAt: canonicalTime,
  updatedAt: canonicalTime,
  version: version.optional(),
});
const message = z.strictObject({ id: uuid, authorKind: z.enum(['user', 'admin']), body, createdAt: canonicalTime });

const success = z.literal(true);
export const supportInquiryList = z.strictObject({ success, inquiries: z.array(inquiry).max(MAX_LISTED_INQUIRIES) });
export const supportInquiryDetail = z.strictObject({
  success,
  inquiry,
  messages: z.array(message).max(MAX_LISTED_MESSAGES),
});
export const supportInquiryReceipt = z.strictObject({ success, replayed: z.boolean(), inquiry });
export const supportMessageReceipt = z.strictObject({
  success,
  replayed: z.boolean(),
  inquiry: z.strictObject({ id: uuid, status, version }),
  message,
});

export type SupportInquiry = z.output<typeof inquiry>;
export type NewSupportInquiry = z.output<typeof newSupportInquiry>;
export type NewSupportMessage = z.output<typeof newSupportMessage>;
export type SupportInquiryList = z.output<typeof supportInquiryList>;
export type SupportInquiryDetail = z.output<typeof supportInquiryDetail>;
export type SupportInquiryReceipt = z.output<typeof supportInquiryReceipt>;
export type SupportMessageReceipt = z.output<typeof supportMessageReceipt>;
