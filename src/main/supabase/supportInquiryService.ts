/*
 * Connects the support inquiry channels to the client methods that list, read and create inquiries
 * and add messages. Payloads are passed on as received, because each method checks its own before
 * sending.
 */
import { IPC_CHANNELS } from '../../shared/constants/ipcChannels.ts';
import type { AppChannels } from '../bridge/channels.ts';
import { createSupportInquiryServerClient } from './supportInquiryServerClient.ts';

const { LIST, DETAIL, CREATE, MESSAGE } = IPC_CHANNELS.SUPPORT_INQUIRY;

export function registerSupportInquiryHandlers(
  channels: AppChannels,
  client = createSupportInquiryServerClient(),
): void {
  channels.handle(LIST, (payload) => client.listInquiries(payload));
  channels.handle(DETAIL, (payload) => client.getInquiry(payload));
  channels.handle(CREATE, (payload) => client.createInquiry(payload));
  channels.handle(MESSAGE, (payload) => client.addMessage(payload));
}
