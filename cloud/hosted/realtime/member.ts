import type { Caller } from '../database/database.ts';
import { type Message, writeMessage } from './frames.ts';
import type { TopicRights } from './rights.ts';

/** A client that has joined a topic. */
export interface Member {
  /** The topic with the prefix "realtime:". */
  topic: string;
  room: string;
  isPrivate: boolean;
  joinRef: string | null;
  /** The access token or the public key of the client. */
  token: string;
  caller: Caller;
  rights: TopicRights;
  hearsItself: boolean;
  wantsReceipts: boolean;
  presence: { key: string; enabled: boolean; shown: PresenceEntry | null };
  rowFilters: RowFilter[];
  transmit(frame: string | Buffer): void;
  /** Removes the member from the topic if it may no longer listen. */
  changeRights(rights: TopicRights): void;
  /** Removes the member from the topic. */
  end(reason: string): void;
}

export interface PresenceEntry extends Record<string, unknown> {
  phx_ref: string;
}

export interface RowFilter {
  id: number;
  event: string;
  schema: string;
  table: string | null;
  column: string | null;
  value: string | null;
  /** Unchanged from the request, because the client compares it with the response. */
  asked: Record<string, unknown>;
}

export function sendToMember(
  member: Member,
  event: string,
  payload: Record<string, unknown>,
  ref: string | null = null,
): void {
  const message: Message = { joinRef: member.joinRef, ref, topic: member.topic, event, payload };
  member.transmit(writeMessage(message));
}
