/**
 * The main process keeps at most three connections of a window. Boards that are shown come first; hidden ones give up
 * their connection when another board needs it.
 */
const MOST_CONNECTIONS = 3;

export interface SlotHolder {
  isShown(): boolean;
  /** It has edits that the server does not have yet. */
  isPending(): boolean;
  /** Sends what is unsaved, disconnects and frees the slot. */
  rest(): Promise<void>;
}

export type ConnectionSlots = ReturnType<typeof createConnectionSlots>;

export function createConnectionSlots(most = MOST_CONNECTIONS) {
  /** The one that connected first comes first. */
  const holders = new Set<SlotHolder>();
  return {
    /** False if a hidden board has to try again later. */
    async take(holder: SlotHolder): Promise<boolean> {
      while (!holders.has(holder) && holders.size >= most) {
        const hidden = [...holders].filter((other) => !other.isShown());
        const next = hidden.find((other) => !other.isPending()) ?? (holder.isShown() ? hidden[0] : undefined);
        if (!next) return false;
        await next.rest();
      }
      holders.add(holder);
      return true;
    },
    free: (holder: SlotHolder): void => void holders.delete(holder),
  };
}

export const connectionSlots = createConnectionSlots();
