import type {
  NewSupportInquiry,
  NewSupportMessage,
  SupportInquiryDetail,
  SupportInquiryList,
  SupportInquiryReceipt,
  SupportMessageReceipt,
} from '../support/supportInquiryContract.ts';
import type { Call } from './form.ts';

/** A refusal rejects the call, with its code as the message. */
export interface SupportInquiryCalls {
  'support-inquiry:list': Call<void, SupportInquiryList>;
  'support-inquiry:detail': Call<{ inquiryId: string }, SupportInquiryDetail>;
  'support-inquiry:create': Call<NewSupportInquiry, SupportInquiryReceipt>;
  'support-inquiry:message': Call<NewSupportMessage, SupportMessageReceipt>;
}
