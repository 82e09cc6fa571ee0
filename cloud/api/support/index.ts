/*
 * Lets signed-in users open support inquiries, read them with their messages, and write further
 * messages. Inquiries are looked up together with the id of the user, so those of others appear as
 * missing. Both writing routes run in a transaction and recognise a repeated request by its key,
 * in which case they return what is already stored with `replayed: true`. Rows pass through small
 * converters that choose the fields a client receives.
 */
import {
  MAX_LISTED_INQUIRIES,
  MAX_LISTED_MESSAGES,
  newSupportInquiry,
  newSupportMessage,
} from '../../../src/shared/support/supportInquiryContract.ts';
import type { CloudUser, Database, RouteFamily } from '../../contract.ts';
import { Refusal, requireBody } from '../refusal.ts';

/**
 * Lists only the columns that are read here. `select *` also returns others, such as the user and
 * the request key.
 */
interface InquiryRow {
  id: string;
  category: string;
  status: string;
  subject: string;
  version: number;
  created_at: Date;
  updated_at: Date;
}

interface MessageRow {
  id: string;
  author_kind: 'user' | 'admin';
  body: string;
  created_at: Date;
}

/**
 * Lets the helpers run on the database itself or within a transaction of the caller.
 */
type Sql = Pick<Database, 'sql'>;

export const family: RouteFamily = {
  name: 'support',
  routes: {
    async 'GET /api/support/v1/inquiries'({ user }, cloud) {
      // The id breaks ties between equal times, so the order stays stable between requests.
      const rows = await cloud.database.sql<InquiryRow>(
        'select * from api.support_inquiries where user_id = $1 order by updated_at desc, id limit $2',
        [user.id, MAX_LISTED_INQUIRIES],
      );
      return { body: { success: true, inquiries: rows.map(inquiryOf) } };
    },

    async 'GET /api/support/v1/inquiry'({ user, query }, cloud) {
      // This also checks ownership. The query for messages filters by inquiry alone and relies on
      // it.
      const row = await findInquiry(cloud.database, user, query.get('id') ?? '');
      // Reads the newest messages first so that the limit drops the oldest, then reverses them for
      // display. With a limit of 3 and messages 1 to 5, it reads 5, 4, 3 and returns 3, 4, 5.
      const messages = await cloud.database.sql<MessageRow>(
        'select * from api.support_messages where inquiry_id = $1 order by created_at desc limit $2',
        [row.id, MAX_LISTED_MESSAGES],
      );
      const inquiry =
        query.get('includeVersion') === '1' ? { ...inquiryOf(row), version: row.version } : inquiryOf(row);
      return { body: { success: true, inquiry, messages: messages.reverse().map(messageOf) } };
    },

    async 'POST /api/support/v1/inquiries'({ user, body }, cloud) {
      const {
        category,
        subject,
        requestKey,
        body: text,
      } = requireBody(newSupportInquiry, body, 'support_inquiry_invalid');
      // The inquiry and its first message belong together: if the message can't be stored, the
      // error leaves the transaction and the inquiry isn't kept either.
      return cloud.database.transaction(async (database) => {
        const [created] = await database.sql<InquiryRow>(
          `insert into api.support_inquiries (user_id, request_key, category, subject) values ($1, $2, $3, $4)
             on conflict do nothing returning *`,
          [user.id, requestKey, category, subject],
        );
        // `on conflict do nothing` returns no row for a repeated key, so a row means that this
        // request created the inquiry.
        if (created) {
          await addMessage(database, created.id, requestKey, text);
          return { body: { success: true, replayed: false, inquiry: inquiryOf(created) } };
        }
        // The stored inquiry is returned as it is. A retry with a different subject or text
        // changes nothing.
        const [known] = await database.sql<InquiryRow>(
          'select * from api.support_inquiries where user_id = $1 and request_key = $2',
          [user.id, requestKey],
        );
        return { body: { success: true, replayed: true, inquiry: known && inquiryOf(known) } };
      });
    },

    /** Adds a message of the user, and reopens the inquiry for the support team. */
    async 'POST /api/support/v1/inquiry/message'({ user, body }, cloud) {
      const {
        inquiryId,
        requestKey,
        body: text,
      } = requireBody(newSupportMessage, body, 'support_inquiry_message_invalid');
      return cloud.database.transaction(async (database) => {
        // Must come first: the statements below use the inquiry id without checking the user
        // again.
        const inquiry = await findInquiry(database, user, inquiryId);
        const [known] = await database.sql<MessageRow>(
          'select * from api.support_messages where inquiry_id = $1 and request_key = $2',
          [inquiryId, requestKey],
        );
        // Checked before the status, so a client that repeats a stored message still gets its
        // answer after the inquiry was closed.
        if (known)
          return { body: { success: true, replayed: true, inquiry: stateOf(inquiry), message: messageOf(known) } };
        if (inquiry.status === 'closed') throw new Refusal(409, 'support_inquiry_closed');
        const message = await addMessage(database, inquiryId, requestKey, text);
        // An inquiry that is still `new` keeps that status; any other becomes `in_review`. Closed
        // ones were refused above. The version rises by one with each stored message, but not with
        // a replay.
        const [updated = inquiry] = await database.sql<InquiryRow>(
          `update api.support_inquiries set version = version + 1, updated_at = now(),
               status = case when status = 'new' then status else 'in_review' end
             where id = $1 returning *`,
          [inquiryId],
        );
        return { body: { success: true, replayed: false, inquiry: stateOf(updated), message: messageOf(message) } };
      });
    },
  },
};

async function findInquiry(database: Sql, user: CloudUser, id: string): Promise<InquiryRow> {
  // Comparing the id as text means that a malformed id finds no row, instead of failing in a cast.
  const [row] = await database.sql<InquiryRow>(
    'select * from api.support_inquiries where user_id = $1 and id::text = $2',
    [user.id, id],
  );
  if (!row) throw new Refusal(404, 'support_inquiry_not_found');
  return row;
}

/**
 * Always stores the message as written by the user. Callers check first that the inquiry is
 * theirs.
 */
async function addMessage(database: Sql, inquiryId: string, requestKey: string, body: string): Promise<MessageRow> {
  const [row] = await database.sql<MessageRow>(
    `insert into api.support_messages (inquiry_id, request_key, author_kind, body) values ($1, $2, 'user', $3)
       returning *`,
    [inquiryId, requestKey, body],
  );
  if (!row) throw new Error('The message was not stored.');
  return row;
}

function inquiryOf(row: InquiryRow) {
  const { id, category, status, subject } = row;
  const [createdAt, updatedAt] = [row.created_at.toISOString(), row.updated_at.toISOString()];
  return { id, category, status, subject, createdAt, updatedAt };
}

/**
 * The short form for answers about messages. It includes the version, which `inquiryOf` leaves
 * out.
 */
function stateOf({ id, status, version }: InquiryRow) {
  return { id, status, version };
}

function messageOf(row: MessageRow) {
  return { id: row.id, authorKind: row.author_kind, body: row.body, createdAt: row.created_at.toISOString() };
}
