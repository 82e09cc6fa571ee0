import type { Caller } from '../database/database.ts';
import { type Message, writeMessage } from './frames.ts';
import type { TopicRights } from './rights.ts';

/** One client's place on one topic. */
export interface Member {
  /** The client's word for the topic: "realtime:" and the topic. */
  topic: string;
  room: string;
  isPrivate: boolean;
  joinRef: string | null;
  caller: Caller;
  rights: TopicRights;
  hearsItself: boolean;
  wantsReceipts: boolean;
  presence: { key: string; enabled: boolean; shown: PresenceEntry | null };
  rowFilters: RowFilter[];
  transmit(frame: string | Buffer): void;
  /** Without the right to listen, the place ends. */
  changeRights(rights: TopicRights): void;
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
  /** As the client wrote it; it compares the receipt word by word. */
  asked: Record<string, unknown>;
}

export function tell(member: Member, event: string, payload: Record<string, unknown>, ref: string | null = null): void {
  const message: Message = { joinRef: member.joinRef, ref, topic: member.topic, event, payload };
  member.transmit(writeMessage(message));
}
