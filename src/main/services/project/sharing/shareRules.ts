/**
 * What requests and answers about sharing must look like. Each rule carries the code under which a value that breaks it
 * is refused, so that a record is read by one schema and still fails with the code of its first wrong field.
 */
import type { SupabaseClient } from '@supabase/supabase-js';
import { z } from 'zod';
import { type CodedError, codedError, messageOf } from '../../../../shared/errors/codedError.ts';
import { isRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import { anyCaseUuid, instant, wholeNumber } from '../../../../shared/records/shapes.ts';

type Area = 'board_share' | 'project_share' | 'board_review';
/** For every status of an answer, the fields that its row must carry; those that it must not carry are `none`. */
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

/** A value that breaks the rule, a missing one too, is refused with the code. */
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

/** The codes of both areas differ in their first words only. */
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

  /** The back end's own words stay here, but for the codes that windows know. */
  function reduced(error: unknown): CodedError {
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
    /** A field that the answer must leave empty. */
    none: rule(z.null().optional().transform(orNull), wrongReceipt.error),
    /** The answer names what was asked. */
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

    rows<Schema extends z.ZodType>(answer: unknown, schema: Schema, { most, code }: { most: number; code: string }) {
      if (!Array.isArray(answer) || answer.length > most) throw codedError(code);
      return answer.map((row) => read(schema, recordOf(row)));
    },

    /** The one row that a change answers. */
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

/** One form for several statuses. */
export function each<const Statuses extends readonly string[], Form>(
  statuses: Statuses,
  form: Form,
): Record<Statuses[number], Form> {
  return Object.fromEntries(statuses.map((status) => [status, form])) as Record<Statuses[number], Form>;
}

function orNull<Value>(value: Value): NonNullable<Value> | null {
  return value ?? null;
}

export function refuseRepeated(values: readonly string[], code: string): void {
  if (new Set(values).size < values.length) throw codedError(code);
}
