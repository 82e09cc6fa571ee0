import type { Frame } from '../contract.ts';

/**
 * The top frame of one page, with a new object for every document. The browser and the document both report a change,
 * in either order.
 */
export interface TopFrame {
  readonly current: Frame;
  /** The browser reports that it shows another document. */
  committed(url: string): void;
  /** The address changed without loading a new document. */
  moved(url: string): void;
  /** The document itself has sent a message. */
  claimedBy(document: string, url: string): Frame;
  end(): void;
}

let lastRoutingId = 0;

export function createTopFrame(): TopFrame {
  let shown = { ...newFrame(''), document: '', committed: false };

  function renew(url: string, state: { document: string; committed: boolean }) {
    shown.end();
    shown = { ...newFrame(url), ...state };
  }

  return {
    get current() {
      return shown.frame;
    },
    committed(url) {
      const spokeFirst = shown.document !== '' && !shown.committed;
      if (spokeFirst) shown.committed = true;
      else renew(url, { document: '', committed: true });
    },
    moved: (url) => shown.moveTo(url),
    claimedBy(document, url) {
      if (shown.document === document) return shown.frame;
      const isUnclaimed = shown.document === '' && shown.committed;
      if (isUnclaimed) shown.document = document;
      else renew(url, { document, committed: false });
      shown.moveTo(url);
      return shown.frame;
    },
    end: () => shown.end(),
  };
}

function newFrame(address: string) {
  lastRoutingId += 1;
  const id = lastRoutingId;
  let url = address;
  let destroyed = false;
  const frame: Frame = {
    parent: null,
    processId: id,
    routingId: id,
    get url() {
      return url;
    },
    get destroyed() {
      return destroyed;
    },
  };
  return {
    frame,
    moveTo(next: string) {
      url = next;
    },
    end() {
      destroyed = true;
    },
  };
}
