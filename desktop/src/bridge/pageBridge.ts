// Runs in the page: makes the object through which the page reaches the shell.

import { START_CHANNEL } from "@quorvel/core/bridge/channels";
import type {
  DesktopInfo,
  DesktopSettings,
  FolderIndex,
  LockUpdate,
  PageMessages,
  PageRequests,
  QuorvelDesktop,
  ShellMessages,
  SignRequest,
  SignResult,
  StartReply,
} from "@quorvel/core/bridge/index";
import type { HostConnection } from "../platform/page/hostConnection";

const LOCK_FAILED = "The encrypted drawing could not be prepared for signing";

/** Stands in for what a refused start message leaves out. */
const NO_INFO: DesktopInfo = { platform: "", frame: "native", dev: false, version: "" };
const NO_SETTINGS: DesktopSettings = { theme: null };

export function makePageBridge(host: HostConnection): QuorvelDesktop {
  const start = (host.askAndWait(START_CHANNEL) ?? {}) as StartReply;

  function send<Channel extends keyof PageMessages>(channel: Channel, ...args: PageMessages[Channel]): void {
    host.send(channel, ...args);
  }
  type Reply<Channel extends keyof PageRequests> = Promise<ReturnType<PageRequests[Channel]>>;
  function ask<Channel extends keyof PageRequests>(channel: Channel) {
    return (...args: Parameters<PageRequests[Channel]>) => host.ask(channel, ...args) as Reply<Channel>;
  }
  function listen<Channel extends keyof ShellMessages>(channel: Channel) {
    return (listener: (...args: ShellMessages[Channel]) => void) => host.listen(channel, listener);
  }
  /** Adds listeners for as long as the page lives. */
  function follow<Channel extends keyof ShellMessages>(channel: Channel) {
    return (listener: (...args: ShellMessages[Channel]) => void) => void host.listen(channel, listener);
  }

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

  async function signPdf(request: SignRequest, lock?: LockUpdate): Promise<SignResult> {
    if (!lock || request.encrypted !== true) return ask("desktop:sign-pdf")(request);
    const callId = `${Date.now().toString(36)}-${Math.random().toString(36).slice(2)}`;
    const stop = listen("desktop:lock-request")((id, unsigned) => {
      if (id !== callId || !(unsigned instanceof Uint8Array)) return;
      stop();
      lock(unsigned).then(
        (bytes) => send("desktop:lock-reply", callId, bytes, null),
        (error) => send("desktop:lock-reply", callId, null, (error as Error | undefined)?.message || LOCK_FAILED),
      );
    });
    return ask("desktop:sign-pdf")(request, callId).finally(stop);
  }

  let stopSideFolder = () => {};
  return {
    version: 1,
    info: Object.freeze({ ...NO_INFO, ...start.info }),
    settings: Object.freeze({ ...NO_SETTINGS, ...start.settings }),
    saveSettings: (patch) => send("desktop:save-settings", patch),
    setTheme: (mode, colours) => send("desktop:set-theme", mode, colours),
    shell: (action) => send("desktop:shell", action),
    recentFiles: ask("desktop:recent"),
    onRecent: follow("desktop:recent"),
    openRecent: (key) => send("desktop:open-recent", key),
    openDialog: () => send("desktop:open-dialog"),
    openPicked(file) {
      const picked = host.pickedFile(file);
      if (picked !== null) send("desktop:open-picked", picked);
      return picked !== null;
    },
    readRange: ask("desktop:read-range"),
    save: ask("desktop:save"),
    appendUpdate: ask("desktop:append-update"),
    saveAs: ask("desktop:save-as"),
    streamSave: {
      begin: ask("desktop:stream-save-begin"),
      append: ask("desktop:stream-save-append"),
      end: ask("desktop:stream-save-end"),
      abort: ask("desktop:stream-save-abort"),
    },
    reportState: (state) => send("desktop:state", state),
    onOpen: follow("desktop:open"),
    onCommand: follow("desktop:command"),
    onSaveAll: (handler) =>
      follow("desktop:save-all")(async (id) => {
        const isSaved = await Promise.resolve(handler()).catch(() => false);
        send("desktop:save-all-done", id, isSaved);
      }),
    onUpdate: follow("desktop:update"),
    restartToUpdate: () => send("desktop:update-restart"),
    ready: () => send("desktop:ready"),
    signPdf,
    signsEncrypted: true,
    listCertificates: ask("desktop:list-certificates"),
    printWebPage: ask("desktop:web-page"),
    batesIndex: folderIndex("bates"),
    catalogIndex: folderIndex("catalog"),
    folderOut: {
      write: ask("desktop:folder-write"),
      begin: ask("desktop:folder-begin"),
      put: ask("desktop:folder-put"),
      end: ask("desktop:folder-end"),
      abort: ask("desktop:folder-abort"),
    },
    sideFolder: {
      pick: ask("desktop:side-pick"),
      list: ask("desktop:side-list"),
      size: ask("desktop:side-size"),
      read: ask("desktop:side-read"),
      write: ask("desktop:side-write"),
      onChanged(listener) {
        stopSideFolder();
        stopSideFolder = listen("desktop:side-changed")(listener);
      },
      stop: () => send("desktop:side-stop"),
    },
    siblings: {
      list: ask("desktop:siblings-list"),
      open: (token, name) => send("desktop:siblings-open", token, name),
    },
    setMembers: {
      async read(setFile, relativePath, probe) {
        const picked = host.pickedFile(setFile);
        return picked === null ? null : ask("desktop:set-member-read")(picked, relativePath, probe === true);
      },
    },
    digitalIds: {
      list: ask("desktop:ids-list"),
      add: ask("desktop:ids-add"),
      certificate: ask("desktop:ids-certificate"),
      remove: ask("desktop:ids-remove"),
      openEnvelopes: ask("desktop:ids-open-envelopes"),
    },
    isDefaultPdfApp: ask("desktop:default-pdf-status"),
    makeDefaultPdfApp: ask("desktop:default-pdf-make"),
    relieveMemory: () => host.clearCaches(),
  };
}
