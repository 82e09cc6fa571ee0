import type {
  NewSupportInquiry,
  NewSupportMessage,
  SupportInquiryDetail,
  SupportInquiryList,
  SupportInquiryReceipt,
  SupportMessageReceipt,
} from '../support/supportInquiryContract.ts';
import type { Call } from './form.ts';

/** If a call fails, it rejects with the error code as the message. */
export interface SupportInquiryCalls {
  'support-inquiry:list': Call<void, SupportInquiryList>;
  'support-inquiry:detail': Call<{ inquiryId: string }, SupportInquiryDetail>;
  'support-inquiry:create': Call<NewSupportInquiry, SupportInquiryReceipt>;
  'support-inquiry:message': Call<NewSupportMessage, SupportMessageReceipt>;
}
