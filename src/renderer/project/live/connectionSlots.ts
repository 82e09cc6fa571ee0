/**
 * The main process allows three connections per window. Visible boards have priority: hidden ones disconnect when another
 * board needs their connection.
 */
const MOST_CONNECTIONS = 3;

export interface SlotHolder {
  isShown(): boolean;
  /** True if it has unsynced edits. */
  isPending(): boolean;
  /** Sends unsynced edits, disconnects and frees the slot. */
  rest(): Promise<void>;
}

export type ConnectionSlots = ReturnType<typeof createConnectionSlots>;

export function createConnectionSlots(most = MOST_CONNECTIONS) {
  /** In the order in which they connected. */
  const holders = new Set<SlotHolder>();
  return {
    /** Returns false if a hidden board has to retry later. */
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
