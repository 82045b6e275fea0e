/*
 * Tests the page's bridge against a host made of plain arrays and functions. What the bridge sends
 * is recorded in `sent`, `push` plays a message from the shell, and `answer` settles the reply
 * that requests wait for. Each test connects anew, so no calls or listeners carry over between
 * tests.
 */
import { MENU_COMMANDS } from "@quorvel/core/bridge/menuCommands";
import type { SignRequest } from "@quorvel/core/bridge/signing";
import { expect, test, vi } from "vitest";
import type { HostConnection } from "../platform/page/hostConnection";
import { makePageBridge } from "./pageBridge";

type Call = [channel: string, ...args: unknown[]];

/**
 * `start` is what the host answers at once when asked to wait; `picked` is the number it gives for
 * any file, null for one that is not on the disk.
 */
function connect(start: unknown, picked: number | null = null) {
  const sent: Call[] = [];
  const listeners = new Map<string, ((...args: never[]) => void)[]>();
  let answer = (_reply: unknown) => {};
  // Every `ask` of one connection shares this promise, so the first `answer` settles them all and
  // later ones change nothing. A test that needs two different replies needs two connections.
  const reply = new Promise((resolve) => {
    answer = resolve;
  });
  const host: HostConnection = {
    send: (...call) => void sent.push(call),
    ask: (...call) => {
      sent.push(call);
      return reply;
    },
    askAndWait: () => start,
    listen: (channel, listener) => {
      const all = listeners.get(channel) ?? [];
      listeners.set(channel, all);
      all.push(listener as never);
      return () => void all.splice(all.indexOf(listener as never), 1);
    },
    pickedFile: () => picked,
    clearCaches: () => {},
  };
  const push = (channel: string, ...args: unknown[]) => {
    // Goes through a copy, since a listener that removes itself would shift the array and make the
    // loop skip the next one.
    for (const listener of [...(listeners.get(channel) ?? [])]) listener(...(args as never[]));
  };
  return { bridge: makePageBridge(host), sent, push, answer };
}

const file = {} as File;
const request = { encrypted: true } as SignRequest;
const bytes = new Uint8Array(3);

test("a refused start leaves the stand-ins", () => {
  const { bridge } = connect(undefined);
  expect(bridge.info).toEqual({ platform: "", frame: "native", dev: false, version: "" });
  expect(bridge.settings).toEqual({ theme: null });
});

test("passes on requests, messages and listeners", async () => {
  const { bridge, sent, push, answer } = connect({});
  const listed = bridge.sideFolder.list();
  bridge.openRecent("a");
  // Compared before `answer` is called: both messages go out without waiting for a reply.
  expect(sent).toEqual([["desktop:side-list"], ["desktop:open-recent", "a"]]);
  answer(["b.pdf"]);
  expect(await listed).toEqual(["b.pdf"]);
  const onRecent = vi.fn();
  // The host's `listen` returns a function that removes the listener; the bridge does not hand it
  // on here.
  expect(bridge.onRecent(onRecent)).toBeUndefined();
  push("desktop:recent", []);
  expect(onRecent).toHaveBeenCalledWith([]);
});

test("only files of the disk are opened by the shell", async () => {
  const made = connect({});
  expect(made.bridge.openPicked(file)).toBe(false);
  expect(await made.bridge.batesIndex.load(file)).toBeNull();
  expect(await made.bridge.catalogIndex.save(file, "")).toBe(false);
  expect(made.sent).toEqual([]);

  // 0 is a valid number for a picked file, so the bridge must compare with null and not test for a
  // truthy value.
  const picked = connect({}, 0);
  expect(picked.bridge.openPicked(file)).toBe(true);
  expect(picked.sent).toEqual([["desktop:open-picked", 0]]);
});

test("an encrypted drawing is locked once, for its own call", async () => {
  const { bridge, sent, push, answer } = connect({});
  const lock = vi.fn(async () => bytes);
  bridge.signPdf({ ...request, encrypted: undefined } as unknown as SignRequest, lock);
  // Channel and request only: a drawing that is not encrypted gets no call id. `pop` also empties
  // the record for the next step.
  expect(sent.pop()).toHaveLength(2);

  const signed = bridge.signPdf(request, lock);
  const callId = sent.pop()![2];
  expect(callId).toMatch(/^[0-9a-z]+-[0-9a-z]+$/);
  // Another call's id and a value that is not bytes come first, while the lock is still to be
  // made. After the valid request they would prove less, as a repeat is refused anyway.
  push("desktop:lock-request", "another", bytes);
  push("desktop:lock-request", callId, "no bytes");
  push("desktop:lock-request", callId, bytes);
  push("desktop:lock-request", callId, bytes);
  // Both signing calls were popped, so the exact comparison also shows that the refused requests
  // had got no reply by then.
  await vi.waitFor(() => expect(sent).toEqual([["desktop:lock-reply", callId, bytes, null]]), 20_000);
  expect(lock).toHaveBeenCalledOnce();
  answer({ ok: false });
  expect(await signed).toEqual({ ok: false });
});

test("a failed lock and a failed save-all are told to the shell", async () => {
  const { bridge, sent, push } = connect({});
  // The error has no message; the shell is told a fixed sentence in place of the bytes.
  bridge.signPdf(request, () => Promise.reject(new Error()));
  const callId = sent.pop()![2];
  push("desktop:lock-request", callId, bytes);
  const sentence = "The encrypted drawing could not be prepared for signing";
  await vi.waitFor(() => expect(sent).toEqual([["desktop:lock-reply", callId, null, sentence]]), 20_000);

  bridge.onSaveAll(() => Promise.reject(new Error()));
  push("desktop:save-all", 7);
  // The 7 comes back with the result, which ties the reply to its request. The lock reply is still
  // in `sent`, hence the search for one entry.
  await vi.waitFor(() => expect(sent).toContainEqual(["desktop:save-all-done", 7, false]), 20_000);
});

test("the side folder has one listener, commands have as many as were added", () => {
  const { bridge, push } = connect({});
  const [first, second] = [vi.fn(), vi.fn()];
  for (const listener of [first, second]) {
    bridge.sideFolder.onChanged(listener);
    bridge.onCommand(listener);
  }
  push("desktop:side-changed");
  // The second `onChanged` replaced the first listener, so the counts are 0 and 1.
  expect([first.mock.calls.length, second.mock.calls.length]).toEqual([0, 1]);
  push("desktop:command", MENU_COMMANDS[0]);
  // Called although another listener was added after it, so `onCommand` does not replace.
  expect(first).toHaveBeenCalledWith("open");
});
