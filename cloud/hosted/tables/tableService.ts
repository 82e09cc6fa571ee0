import { type LooseRecord, parsedJson, recordOf } from '../../../src/shared/records/looseValues.ts';
import type { CloudUser } from '../../contract.ts';
import { bearerToken } from '../../http/request.ts';
import type { ReadCaller } from '../callers.ts';
import { type HostedDatabase, type Queries, quote } from '../database/database.ts';
import type { HostedAnswer, HostedRequest, HostedService } from '../http.ts';
import { type Catalog, readCatalog } from './catalog.ts';
import { QueryError, refusalOf } from './errors.ts';
import { callProcedure } from './procedures.ts';
import { Values } from './statement.ts';
import { changeRows, readPreferences, readRows } from './tableQueries.ts';

const TOKEN_REFUSALS: Record<'malformed' | 'expired' | 'ended', [code: string, message: string]> = {
  malformed: ['PGRST301', 'JWT is not valid'],
  expired: ['PGRST303', 'JWT expired'],
  ended: ['PGRST301', 'The session of this JWT has ended'],
};

export type ProcedureWrapper = (
  call: { user: CloudUser; input: LooseRecord },
  run: () => Promise<HostedAnswer>,
) => Promise<HostedAnswer>;

/**
 * Table queries and procedure calls with the rights of the token's user, compatible with the official client library.
 */
export function createTableService({
  database,
  readCaller,
  aroundProcedure = () => undefined,
}: {
  database: HostedDatabase;
  readCaller: ReadCaller;
  aroundProcedure?: ((name: string) => ProcedureWrapper | undefined) | undefined;
}): HostedService {
  let catalog: Promise<Catalog> | null = null;

  function read(): Promise<Catalog> {
    const reading = readCatalog(database);
    catalog = reading;
    // Otherwise, all later requests would fail, too, until the cloud restarts.
    reading.catch(() => {
      if (catalog === reading) catalog = null;
    });
    return reading;
  }

  /** Reads the catalog again if the name is missing, because tables may have been added since. */
  async function catalogWith(name: string): Promise<Catalog> {
    const known = await (catalog ?? read());
    const isKnown = known.relations.has(name) || known.procedures.some((procedure) => procedure.name === name);
    return isKnown ? known : read();
  }

  return async (request) => {
    let role = 'anon';
    try {
      const reading = await readCaller(bearerToken(request.headers) ?? request.headers.apikey ?? '');
      if ('refusal' in reading) throw new QueryError(401, ...TOKEN_REFUSALS[reading.refusal]);
      role = reading.caller.role;
      const [, table = '', procedure = ''] = request.path.split('/').map(decodeURIComponent);
      const known = await catalogWith(table === 'rpc' ? procedure : table);
      const run = () =>
        database.asCaller(reading.caller, (open) =>
          table === 'rpc' ? callProcedure(open, procedure, request, known) : queryTable(open, table, request, known),
        );
      const frame = table === 'rpc' ? aroundProcedure(procedure) : undefined;
      if (!frame || !reading.user) return await run();
      return await frame({ user: reading.user, input: recordOf(parsedJson(request.body)) }, run);
    } catch (error) {
      return refusalOf(error, role);
    }
  };
}

function queryTable(database: Queries, name: string, request: HostedRequest, catalog: Catalog): Promise<HostedAnswer> {
  const relation = catalog.relations.get(name);
  if (!relation) throw new QueryError(404, 'PGRST205', `Could not find the table 'public.${name}' in the schema cache`);
  if (!['GET', 'HEAD'].includes(request.method)) return changeRows(database, relation, request, catalog);
  return readRows(database, {
    source: { relation, alias: name },
    from: quote(name),
    query: request.query,
    preferences: readPreferences(request.headers),
    catalog,
    values: new Values(),
  });
}
