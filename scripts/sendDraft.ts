/**
 * Creates a slide draft on a board of the local cloud, as external AI programs do, or a sheet, a note or a document if
 * the file has a `kind`: `npx node scripts/sendDraft.ts draft.json --email me@example.com --password secret`. It uses
 * the most recently changed board, or the one of `--board <id>`. The program must be running. The script stays signed
 * in, as AI programs do, until the user signs it out in the account settings.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { createClient } from '@supabase/supabase-js';
import { readAddress } from '../cloud/folder.ts';
import { systemFolder } from '../src/desktop/application/systemFolders.ts';

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    email: { type: 'string' },
    password: { type: 'string' },
    board: { type: 'string' },
    client: { type: 'string' },
  },
});
const { email = '', password = '', board, client: clientName = 'Sketcher' } = values;
const draft = JSON.parse(await readFile(positionals[0] ?? 'draft.json', 'utf8'));

const cloud = await readAddress(join(systemFolder('appData'), 'tarvexbrd-cloud'));
if (!cloud) throw new Error('No local cloud has run on this computer. Start the program first: npm start');
const { SUPABASE_URL, SUPABASE_ANON_KEY, PAID_AI_SERVER_BASE_URL } = cloud.environment;
const account = createClient(SUPABASE_URL, SUPABASE_ANON_KEY, { auth: { persistSession: false } });
const { data, error } = await account.auth.signInWithPassword({ email, password });
if (error) throw error;

const newest = await account.from('boards').select('id').order('updated_at', { ascending: false }).limit(1);
const boardId = board ?? newest.data?.[0]?.id;
const [route, body] = draft.kind
  ? ['board-items/waiting', { ...draft, boardId }]
  : ['markup/slide-drafts', { boardId, clientName, draft }];
const answer = await fetch(`${PAID_AI_SERVER_BASE_URL}/api/${route}`, {
  method: 'POST',
  headers: { authorization: `Bearer ${data.session.access_token}`, 'content-type': 'application/json' },
  body: JSON.stringify(body),
});
console.log(answer.status, await answer.text());
