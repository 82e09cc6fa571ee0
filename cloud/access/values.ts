/**
 * Generates values for the access test from names. A column "board_id", an argument "p_source_board_id" and a field
 * "boardId" all get the id of the same board. New tables, procedures and routes therefore need no entry here if they
 * follow the naming conventions.
 */
import { createHash } from 'node:crypto';
import { type ZodType, z } from 'zod';

/** Part of every text that belongs to the owner. A response that contains it has leaked data. */
export const SECRET = 'for the owner only';

/** Whose ids the generated values contain. */
export interface SampleOwner {
  person: string;
  email: string;
  /** Use the ids of the team's rows instead of the personal ones. */
  team: boolean;
  /** Ids to use instead of the owner's, such as those of a board that belongs to the visitor. */
  own?: Readonly<Record<string, string>>;
}

type Own = string;
type OfTeam = string;
const IDS: Readonly<Record<string, string | [Own, OfTeam]>> = {
  board: ['board_private', 'teamboard_private'],
  canvas: ['cv_private000', 'cv_private_team'],
  page: ['page_private000', 'page_private-team'],
  item: ['page_private000', 'page_private-team'],
  sheet: ['sheet_private000', 'sheet_private_team'],
  file: [`office_${'a'.repeat(24)}`, `office_${'b'.repeat(24)}`],
  document: ['drawing_private', 'drawing_private_team'],
  doc: ['drawing_private', 'drawing_private_team'],
  folder: ['proj_private', 'teamfolder_private'],
  project: ['proj_private', 'teamproj_private'],
  organization: 'org_private',
  org: 'org_private',
  history: `hist_${'a'.repeat(32)}`,
  job: 'job_private',
  asset: 'a'.repeat(64),
  sha256: 'a'.repeat(64),
};
/** Values that procedures and routes accept for these names. */
const WORDS: Readonly<Record<string, string>> = {
  role: 'reviewer',
  kind: 'page',
  mode: 'private',
  operation: 'title',
  password: '123456',
  file_name: 'plan.pdf',
  file_ext: 'pdf',
  mime_type: 'application/pdf',
  mime: 'image/png',
  content_md5: Buffer.alloc(16).toString('base64'),
  signature_base64: Buffer.from('%PDF-1.7').toString('base64'),
};
const PERSON = /(^|_)(user|account|owner|author|invitee|member|actor)(_user)?$|_by$/;
/** Values to try for texts whose request shape defines only a pattern. */
const FORMS = [
  'visitor',
  '1',
  'png',
  'image/png',
  'a'.repeat(64),
  'a'.repeat(43),
  'operation_of_a_visitor',
  'vr_project_private',
  'vr_asset_private',
  'history_source',
  'hist_00000000-0000-4000-8000-000000000000',
];

export function textOf(name: string, { person, email, team, own }: SampleOwner): string | undefined {
  const words = wordsOf(name);
  if (PERSON.test(words.join('_'))) return person;
  const last = words.at(-1) ?? '';
  if (last === 'email') return email;
  const id = /(_id|Id)s?$|sha256$|^id$/i.test(name) ? (own?.[last] ?? IDS[last]) : undefined;
  const known = Array.isArray(id) ? id[team ? 1 : 0] : id;
  return known && words[0] === 'new' ? `${known}_new` : known;
}

/** Returns the person's id for names of people, otherwise an id that depends on the last word of the name. */
export function uuidOf(name: string, { person, team }: SampleOwner): string {
  const words = wordsOf(name);
  if (PERSON.test(words.join('_'))) return person;
  const digest = createHash('sha256').update(`${words.at(-1)} ${team}`);
  return digest.digest('hex').replace(/^(.{8})(.{4}).(.{3}).(.{3})(.{12}).*$/, '$1-$2-4$3-8$4-$5');
}

/** Splits a name into words: "p_source_board_ids" and "sourceBoardId" both become "source" and "board". */
function wordsOf(name: string): string[] {
  return name
    .replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)
    .replace(/^p_|_ids?$/g, '')
    .split('_');
}

/** Returns a value for a column or an argument of this Postgres type. */
export function sampleArgument(name: string, type: string, subjects: SampleOwner): unknown {
  if (type.endsWith('[]')) return [sampleArgument(name, type.slice(0, -2), subjects)];
  if (type === 'uuid') return uuidOf(name, subjects);
  if (type === 'boolean') return true;
  if (type.startsWith('timestamp') || type === 'date') return '2030-01-01';
  if (/int|numeric|double/.test(type)) return 1;
  if (type.startsWith('json')) return recordOf(name, subjects);
  return textOf(name, subjects) ?? WORDS[wordsOf(name).join('_')] ?? 'visitor';
}

/** Procedures that create rows expect all columns, those that update rows only the changeable ones. */
function recordOf(name: string, subjects: SampleOwner): Record<string, unknown> {
  const row = { id: textOf('new_board_id', subjects), canvas_id: textOf('canvas_id', subjects), name: 'visitor' };
  const { id: _id, ...payload } = row;
  const { canvas_id: _canvas, ...patch } = payload;
  return name.endsWith('patch') ? patch : name.endsWith('payload') ? payload : row;
}

/** Returns bodies that match the shape: one for each command that the route accepts. */
export function sampleBodies(shape: ZodType, subjects: SampleOwner): object[] {
  const schema = z.toJSONSchema(shape, { io: 'input', unrepresentable: 'any' });
  return (schema.anyOf ?? schema.oneOf ?? [schema]).flatMap((command) => {
    const body = sample(command, '', subjects);
    if (typeof body !== 'object' || body === null || typeof command !== 'object') return [];
    const action = command.properties?.action;
    const actions = typeof action === 'object' ? action.enum : undefined;
    return actions ? actions.map((name) => ({ ...body, action: name })) : [body];
  });
}

type Schema = z.core.JSONSchema.BaseSchema;

/** Returns undefined for forbidden fields and for texts whose pattern matches none of the known values. */
function sample(schema: Schema | boolean, name: string, subjects: SampleOwner): unknown {
  if (typeof schema === 'boolean') return 'visitor';
  const { anyOf, oneOf, properties = {}, items } = schema;
  if (schema.not) return undefined;
  if (schema.const !== undefined) return schema.const;
  if (schema.enum) return schema.enum[0];
  const choices = anyOf ?? oneOf;
  if (choices) return choices.map((choice) => sample(choice, name, subjects)).find((value) => value !== undefined);
  switch ([schema.type].flat()[0]) {
    case 'object':
      return Object.fromEntries(
        Object.entries(properties).map(([key, part]) => {
          const isRequired = schema.required?.includes(key);
          return [key, sample(part, key, subjects) ?? (isRequired ? 'visitor' : undefined)];
        }),
      );
    case 'array':
      // Lists of records may be empty, which avoids their additional rules.
      if (typeof items === 'object' && 'properties' in items && !schema.minItems) return [];
      return [sample(Array.isArray(items) ? (items[0] ?? true) : (items ?? true), name, subjects)];
    case 'boolean':
      return true;
    case 'integer':
    case 'number':
      return Math.max(schema.minimum ?? 1, 1);
    case 'string':
      return sampleText(schema, name, subjects);
    default:
      return undefined;
  }
}

function sampleText(
  { format, pattern, minLength = 0 }: Schema,
  name: string,
  subjects: SampleOwner,
): string | undefined {
  if (format === 'date-time') return '2030-01-01T00:00:00.000Z';
  const looksLikeUuid = format === 'uuid' || pattern?.includes('{8}-');
  const ids = [looksLikeUuid ? uuidOf(name, subjects) : undefined, textOf(name, subjects)];
  const known = [...ids, WORDS[wordsOf(name).join('_')], ...FORMS];
  return known.find((text) => text && text.length >= minLength && (!pattern || new RegExp(pattern, 'u').test(text)));
}
