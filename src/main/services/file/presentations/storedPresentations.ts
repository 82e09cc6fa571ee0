/**
 * Stored presentations are converted by the presentation program of the system alone, which this program does not drive
 * yet. Windows then hand the document over as a file, for the office program that is there.
 */
import { z } from 'zod';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { readExact } from '../../../../shared/records/exactRecord.ts';
import { authSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';

const REQUEST_KEYS = [
  ...['explicit', 'fromPage', 'kind', 'operationKey', 'revision'],
  ...['sourceAssetId', 'sourceBoardId', 'sourceFileNodeId', 'state', 'toPage'],
];
const presentationRequest = z.strictObject({
  ...Object.fromEntries(REQUEST_KEYS.map((key) => [key, z.unknown()])),
  kind: z.enum(['ppt', 'pptx']),
});
const conversion = z.strictObject({
  request: z.unknown(),
  sharedBoardId: z
    .string()
    .refine((id) => id !== '' && id === id.trim())
    .nullish(),
});

export async function convertBoardDocumentPresentation(payload: unknown): Promise<never> {
  const { request } = readExact(conversion, payload, () =>
    codedError('board_document_presentation_convert_input_invalid'),
  );
  readExact(presentationRequest, request, () => codedError('board_document_presentation_request_invalid'));
  if (!authSessionProvider.captureAccountScope().userId)
    throw codedError('board_document_presentation_account_invalid');
  throw codedError('board_document_powerpoint_pipeline_unavailable');
}
