// Runs in the page: makes the object through which the page reaches the shell.

import type { PageMessages, PageRequests, ShellMessages } from "@quorvel/core/bridge/channels";
import { type CallsOf, PAGE_CALLS, REFUSALS, START_CHANNEL } from "@quorvel/core/bridge/channels";
import type { FolderIndex, QuorvelDesktop } from "@quorvel/core/bridge/quorvelDesktop";
import type { DesktopInfo, DesktopSettings, StartReply } from "@quorvel/core/bridge/shell";
import type { LockUpdate, SignRequest, SignResult } from "@quorvel/core/bridge/signing";
import type { HostConnection } from "../platform/page/hostConnection";

/**
 * Goes out with the lock reply when the rejection has no message or an empty one, so that null
 * bytes still come with a reason.
 */
const LOCK_FAILED = "The encrypted drawing could not be prepared for signing";

/** Stands in for what a refused start message leaves out. */
const NO_INFO: DesktopInfo = { platform: "", frame: "native", dev: false, version: "" };
const NO_SETTINGS: DesktopSettings = { theme: null };

/**
 * Waits for the shell's start reply before it builds anything, because info, settings,
 * opensDrawing and keptSheet are plain values on the result and not promises.
 */
export function makePageBridge(host: HostConnection): QuorvelDesktop {
  // An absent reply becomes an empty object, and each value read from it below then falls back to
  // its default.
  const start = (host.askAndWait(START_CHANNEL) ?? {}) as StartReply;
  bringBackChoices(start.choices ?? {});

  function send<Channel extends keyof PageMessages>(channel: Channel, ...args: PageMessages[Channel]): void {
    host.send(channel, ...args);
  }
  type Reply<Channel extends keyof PageRequests> = Promise<ReturnType<PageRequests[Channel]>>;
  function ask<Channel extends keyof PageRequests>(channel: Channel) {
    return (...args: Parameters<PageRequests[Channel]>) => host.ask(channel, ...args) as Reply<Channel>;
  }
  // Hands back the function that ends the listening, which signPdf and onChanged rely on.
  function listen<Channel extends keyof ShellMessages>(channel: Channel) {
    return (listener: (...args: ShellMessages[Channel]) => void) => host.listen(channel, listener);
  }
  /** The shell waits for the handler, and closes the window whether it worked or not. */
  function beforeClosing(channel: "desktop:discard-all" | "desktop:keep-all") {
    return (handler: () => Promise<void>) =>
      void listen(channel)(async (id) => {
        await handler().catch(() => {});
        send("desktop:save-all-done", id, true);
      });
  }
  // The kind becomes part of the channel's name: "bates" loads through desktop:bates-index-load. A
  // file for which the host has no picked file gives null on loading and false on saving, without
  // a request.
  function folderIndex(kind: "bates" | "catalog"): FolderIndex {
    return {
      async load(file) {
        const picked = host.pickedFile(file);
        return picked === null ? null : ask(`desktop:${kind}-index-load`)(picked, file.webkitRelativePath);
      },
      async save(file, text) {
        const picked = host.pickedFile(file);
        return picked === null ? false : ask(`desktop:${kind}-index-save`)(picked, file.webkitRelativePath, text);
      },
    };
  }

  // Signing an encrypted drawing takes a round trip inside the request: while desktop:sign-pdf is
  // pending, the shell sends the unsigned bytes, lock turns them into encrypted ones, and the
  // reply goes back under the same callId.
  async function signPdf(request: SignRequest, lock?: LockUpdate): Promise<SignResult> {
    if (!lock || request.encrypted !== true) return ask("desktop:sign-pdf")(request);
    // Tells apart signings that run at the same time, since each of them listens on the same
    // channel.
    const callId = `${Date.now().toString(36)}-${Math.random().toString(36).slice(2)}`;
    const stop = listen("desktop:lock-request")((id, unsigned) => {
      // A message for another signing, or one without bytes, leaves this listener in place.
      if (id !== callId || !(unsigned instanceof Uint8Array)) return;
      // Ends the listening before the lock starts, so that a repeated message can't start a second
      // lock for this call.
      stop();
      lock(unsigned).then(
        (bytes) => send("desktop:lock-reply", callId, bytes, null),
        (error) => send("desktop:lock-reply", callId, null, (error as Error | undefined)?.message || LOCK_FAILED),
      );
    });
    // Also ends the listening when the request settles without having asked for a lock. After a
    // lock, stop runs a second time and has to bear that.
    return ask("desktop:sign-pdf")(request, callId).finally(stop);
  }

  // Spread first into the result, so the members written out below replace those of the same name
  // from the table. The same goes for sideFolder.
  const calls = callsOf(host, PAGE_CALLS);
  // Does nothing at first, so that the first onChanged can call it like any later one.
  let stopSideFolder = () => {};
  return {
    ...calls,
    version: 1,
    info: Object.freeze({ ...NO_INFO, ...start.info }),
    settings: Object.freeze({ ...NO_SETTINGS, ...start.settings }),
    opensDrawing: start.opensDrawing === true,
    keptSheet: start.keptSheet,
    // True means only that the message was sent: this channel brings no reply about whether the
    // drawing opened.
    openPicked(file) {
      const picked = host.pickedFile(file);
      if (picked !== null) send("desktop:open-picked", picked);
      return picked !== null;
    },
    async tokenOf(file, setMember) {
      const picked = host.pickedFile(file);
      return picked === null ? null : ask("desktop:token-of")(picked, setMember ?? null);
    },
    onSaveAll: (handler) =>
      void listen("desktop:save-all")(async (id) => {
        // A failed save is reported as false, whereas the two handlers below report true even
        // after a failure.
        const isSaved = await Promise.resolve(handler()).catch(() => false);
        send("desktop:save-all-done", id, isSaved);
      }),
    onDiscardAll: beforeClosing("desktop:discard-all"),
    onKeepAll: beforeClosing("desktop:keep-all"),
    signPdf,
    signsEncrypted: true,
    batesIndex: folderIndex("bates"),
    catalogIndex: folderIndex("catalog"),
    sideFolder: {
      ...calls.sideFolder,
      // Keeps one listener at a time: a new one ends the one before it.
      onChanged(listener) {
        stopSideFolder();
        stopSideFolder = listen("desktop:side-changed")(listener);
      },
    },
    setMembers: {
      open(setFile, relativePath) {
        const picked = host.pickedFile(setFile);
        if (picked !== null) send("desktop:set-member-open", picked, relativePath);
      },
      async read(setFile, relativePath, probe) {
        const picked = host.pickedFile(setFile);
        return picked === null ? null : ask("desktop:set-member-read")(picked, relativePath, probe === true);
      },
      async find(setFile, names) {
        const picked = host.pickedFile(setFile);
        return picked === null ? [] : ask("desktop:set-member-find")(picked, names);
      },
    },
    relieveMemory: () => host.clearCaches(),
  };
}

/** Before the application reads them. */
function bringBackChoices(choices: Readonly<Record<string, string>>): void {
  // The try surrounds the whole loop, so the first choice that can't be stored ends it. Those
  // stored before it stay.
  try {
    for (const [key, text] of Object.entries(choices)) localStorage.setItem(key, text);
  } catch {
    // The storage is full or blocked, and the page does with what it has.
  }
}

/** Makes the functions that a table of calls stands for. */
function callsOf<Table extends object>(host: HostConnection, table: Table): CallsOf<Table> {
  // A string in the table is a channel and becomes one function; an object is a group and is
  // turned into functions by the same steps.
  const calls = Object.entries(table).map(([name, call]: [string, string | object]) => {
    return [name, typeof call === "string" ? callOf(host, name, call) : callsOf(host, call)];
  });
  return Object.fromEntries(calls);
}

/**
 * Picks one of three kinds of call. The name is looked at first, then whether the channel has a
 * refusal, which marks it as a request with a reply. What remains is sent one way.
 */
function callOf(host: HostConnection, name: string, channel: string): (...args: never[]) => unknown {
  // Any name in the table that begins with "on" is taken for a listener, so no other call may
  // begin that way. The caller gets nothing back with which to stop listening.
  if (name.startsWith("on")) return (listener: () => void) => void host.listen(channel, listener);
  if (Object.hasOwn(REFUSALS, channel)) return (...args) => host.ask(channel, ...args);
  return (...args) => host.send(channel, ...args);
}
