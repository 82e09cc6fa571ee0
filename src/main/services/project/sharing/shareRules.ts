/**
 * Validation rules for requests and answers about sharing. Each rule has its own error code, so that one schema can
 * validate a whole record and still report the code of the first invalid field.
 */

import type { SupabaseClient } from '@supabase/supabase-js';
import { z } from 'zod';
import { type CodedError, codedError, messageOf } from '../../../../shared/errors/codedError.ts';
import { isRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import { anyCaseUuid, instant, wholeNumber } from '../../../../shared/records/shapes.ts';
import { validEntries } from '../../../../shared/records/validEntries.ts';
import { isNetworkFailure } from '../../../utils/http.ts';

type Area = 'board_share' | 'project_share' | 'board_review';
/** The required fields of a row for every status. Fields that must be empty use `none`. */
type Forms = Record<string, z.ZodObject>;
type RowOf<Known extends Forms> = {
  [Status in keyof Known]: { status: Status } & z.output<Known[Status]>;
}[keyof Known];

export const trimmedText = (longest: number) =>
  z
    .string()
    .min(1)
    .max(longest)
    .refine((text) => text === text.trim());

/** Returns the schema with this error code, which is also used for a missing value. */
export function rule<Schema extends z.ZodType>(schema: Schema, code: string) {
  return z
    .unknown()
    .optional()
    .transform((value, context): z.output<Schema> => {
      const read = schema.safeParse(value);
      if (read.success) return read.data;
      context.addIssue({ code: 'custom', message: code });
      return z.NEVER;
    });
}

export const timeRule = (code: string) => rule(instant, code);
export const timeOrNullRule = (code: string) => rule(instant.nullish().transform(orNull), code);
export const idRule = (code: string) => rule(anyCaseUuid, code);
export const labelOrNullRule = (longest: number, code: string) =>
  rule(trimmedText(longest).nullish().transform(orNull), code);

/** The error codes of the areas differ only in their prefix. */
export function createShareRules(
  area: Area,
  safeCodes: readonly string[],
  { unknownStatus = 'rpc_status_invalid' } = {},
) {
  const refusal = (reason: string) => codedError(`${area}_${reason}`);
  const wrongReceipt = { error: `${area}_rpc_receipt_invalid` };
  const userId = idRule(`${area}_user_id_invalid`);

  function read<Schema extends z.ZodType>(schema: Schema, value: unknown): z.output<Schema> {
    const parsed = schema.safeParse(value);
    if (parsed.success) return parsed.data;
    throw codedError(parsed.error.issues[0]?.message ?? wrongReceipt.error);
  }

  /** Replaces error messages of the back end, except for codes that windows know. */
  function reduced(error: unknown): CodedError {
    if (isNetworkFailure(error)) return codedError('network_unavailable');
    const message = messageOf(error).trim();
    const known = safeCodes.find(
      (safe) => message === safe || message.startsWith(`${safe}:`) || message.includes(` ${safe}`),
    );
    return known ? codedError(known) : refusal('remote_request_failed');
  }

  return {
    refusal,
    wrongReceipt,
    read,
    userId,
    inviteId: idRule(`${area}_invite_id_invalid`),
    requestId: idRule(`${area}_request_id_invalid`),
    inviteIdOrNull: rule(anyCaseUuid.nullish().transform(orNull), `${area}_invite_id_invalid`),
    stateVersion: rule(wholeNumber(1), `${area}_state_version_invalid`),
    stateVersionOrNull: rule(wholeNumber(1).nullish().transform(orNull), `${area}_state_version_invalid`),
    /** A field that must be empty in the answer. */
    none: rule(z.null().optional().transform(orNull), wrongReceipt.error),
    /** Checks that the answer contains the same value as the request. */
    same: <Value>(schema: z.ZodType<Value>, asked: NoInfer<Value>) =>
      schema.refine((value) => value === asked, wrongReceipt),
    anybodyBut: (actor: string, code = wrongReceipt.error) =>
      userId.refine((value) => value !== actor, { error: code }),

    reduced,

    async call(client: SupabaseClient, procedure: string, parameters?: object): Promise<unknown> {
      const { data, error } = await client.rpc(procedure, parameters);
      if (error) throw reduced(error);
      return data;
    },

    /** Leaves out invalid rows. */
    rows<Schema extends z.ZodType>(answer: unknown, schema: Schema, { most, code }: { most: number; code: string }) {
      if (!Array.isArray(answer) || answer.length > most) throw codedError(code);
      return validEntries(answer, (row) => read(schema, recordOf(row)));
    },

    /** Reads the single row that a change returns. */
    change<Known extends Forms>(answer: unknown, forms: Known): RowOf<Known> {
      const [row, ...more] = Array.isArray(answer) ? answer : [];
      if (!isRecord(row) || more.length) throw refusal('rpc_receipt_invalid');
      const { status } = row;
      const form = typeof status === 'string' && Object.hasOwn(forms, status) ? forms[status] : undefined;
      if (!form) throw refusal(unknownStatus);
      return { status, ...read(form, row) } as RowOf<Known>;
    },
  };
}

/** Uses the same form for several statuses. */
export function each<const Statuses extends readonly string[], Form>(
  statuses: Statuses,
  form: Form,
): Record<Statuses[number], Form> {
  return Object.fromEntries(statuses.map((status) => [status, form])) as Record<Statuses[number], Form>;
}

function orNull<Value>(value: Value): NonNullable<Value> | null {
  return value ?? null;
}

export function rejectDuplicates(values: readonly string[], code: string): void {
  if (new Set(values).size < values.length) throw codedError(code);
}
