import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { type FakeContents, FakeHost, type FakeWindow } from "../platform/fakeHost";
import { openShell } from "./openShell";
import type { Shell } from "./shell";

export interface TestShell {
  /** Its own, with the user's data in `data`. */
  readonly folder: string;
  readonly host: FakeHost;
  readonly shell: Shell;
  readonly window: FakeWindow;
  readonly page: FakeContents;
  /** The latest message of a channel to the page. */
  received(channel: string): unknown;
}

/** The whole shell over a fake host and real files. The page has not said yet that it is ready. */
export async function startTestShell(
  argv: string[] = [],
  packaged = true,
  platform: NodeJS.Platform = "linux",
): Promise<TestShell> {
  const folder = await mkdtemp(join(tmpdir(), "quorvel-shell-"));
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }));
  const host = new FakeHost(folder);
  host.documents = folder;
  host.packaged = packaged;
  host.platform = platform;
  const options = { webRoot: folder, bridgeScript: "", argv: ["quorvel", ...argv], workingFolder: folder };
  const shell = await openShell(host, options);
  const window = host.window!;
  const page = window.contents;
  const received = (channel: string) => page.received.findLast(([name]) => name === channel)?.[1];
  return { folder, host, shell, window, page, received };
}
