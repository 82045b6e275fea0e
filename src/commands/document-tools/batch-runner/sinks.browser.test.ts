/*
 * Checks that the folder sinks never replace a file, leave nothing half written and sweep up only
 * their own leftovers. Three tests write to a real folder in the browser's origin private file
 * system, emptied before each one. The last drives the desktop sink through a mocked folderOut.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { Cancelled } from "../steps/cancelled";
import { desktopFolderSink, pickedFolderSink, sweepStaleMarkers } from "./sinks";

let folder: FileSystemDirectoryHandle;
const never = () => false;

beforeEach(async () => {
  const root = await navigator.storage.getDirectory();
  // Fails on the first run, when there is no such folder yet.
  await root.removeEntry("results", { recursive: true }).catch(() => {});
  folder = await root.getDirectoryHandle("results", { create: true });
});

async function put(name: string, content: string): Promise<void> {
  const writer = await (await folder.getFileHandle(name, { create: true })).createWritable();
  await writer.write(content);
  await writer.close();
}

async function listed(): Promise<Record<string, string>> {
  const files: Record<string, string> = {};
  for await (const entry of folder.values()) {
    files[entry.name] = await (await (entry as FileSystemFileHandle).getFile()).text();
  }
  return files;
}

test("no file that is there is replaced", async () => {
  await put("plan.pdf", "before");
  await folder.getDirectoryHandle("plan (2).pdf", { create: true });
  const sink = pickedFolderSink(folder);
  // A folder blocks a name as well as a file does, so the second copy is skipped too.
  expect(await sink.put("plan.pdf", new TextEncoder().encode("after"), never)).toBe("plan (3).pdf");
  // listed() reads each entry as a file and would fail on a folder.
  await folder.removeEntry("plan (2).pdf");
  expect(await listed()).toEqual({ "plan.pdf": "before", "plan (3).pdf": "after" });
});

test("stopping leaves whole files only", async () => {
  const sink = pickedFolderSink(folder);
  await sink.put("whole.pdf", new Uint8Array(3), never);
  // The sink asks before each piece of 4,194,304 bytes. The first is written, then the second of
  // three is refused.
  const isCancelled = vi.fn().mockReturnValueOnce(false).mockReturnValue(true);
  await expect(sink.put("half.pdf", new Uint8Array(9_000_000), isCancelled)).rejects.toThrow(Cancelled);
  expect(Object.keys(await listed())).toEqual(["whole.pdf"]);
});

test("what a broken-off run has left is swept up later, and nothing else", async () => {
  const marker = (number: number, name: string) =>
    put(`.quorvel-batch-0000000${number}.pending`, JSON.stringify({ quorvel: "batch-entry", name }));
  await put("empty.pdf", "");
  await put("written.pdf", "whole");
  await put("other.pdf", "");
  await marker(1, "empty.pdf");
  await marker(2, "written.pdf");
  // Its name holds a path, so the sweep leaves both the marker and other.pdf alone.
  await marker(3, "../other.pdf");
  expect(await sweepStaleMarkers(folder)).toBe(0);
  // Moves the clock 700 s on, past the 600 s during which a marker counts as in use.
  vi.spyOn(Date, "now").mockReturnValue(Date.now() + 700_000);
  // Counts removed files, not markers: the marker of written.pdf goes too, but its file has
  // content and stays.
  expect(await sweepStaleMarkers(folder)).toBe(1);
  vi.restoreAllMocks();
  expect(Object.keys(await listed()).sort()).toEqual([".quorvel-batch-00000003.pending", "other.pdf", "written.pdf"]);
});

test("the shell is told to stop while it writes", async () => {
  let stop = (_: null) => {};
  const folderOut = {
    write: vi.fn(),
    begin: vi.fn(async () => ({ folder: "C:\\Jobs\\Issued" })),
    put: vi.fn(() => new Promise<null>((resolve) => (stop = resolve))),
    end: vi.fn(),
    abort: vi.fn(async () => stop(null)),
  };
  const sink = await desktopFolderSink(folderOut, "Issue");
  expect(sink?.where).toBe("the folder Issued");
  await expect(sink?.put("a.pdf", new Uint8Array(1), () => true)).rejects.toThrow(Cancelled);
  expect(folderOut.abort).toHaveBeenCalledTimes(1);
});
