import type { Unbuilt } from './form.ts';

export interface SupportInquiryCalls {
  'support-inquiry:list': Unbuilt;
  'support-inquiry:detail': Unbuilt;
  'support-inquiry:create': Unbuilt;
  'support-inquiry:message': Unbuilt;
}
