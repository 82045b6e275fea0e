import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { mkdir, open, readdir, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { type Release, request } from "./releaseFeed";

/** Larger than any release will be. */
const MAX_BYTES = 2 * 2 ** 30;

/** A download of which nothing more comes for so long has broken off. */
const SILENCE_MS = 60_000;

/**
 * Gives the path of a release's file once it is whole and proven to be the one that the release names. An earlier
 * download of it is taken as it is.
 */
export async function downloadRelease(
  release: Release,
  folder: string,
  ask: typeof fetch,
  tellPercent: (percent: number) => void,
): Promise<string> {
  const target = join(folder, release.name);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  if ((await digestOf(target).catch(() => "")) === release.sha512) return target;

  const unfinished = `${target}.part`;
  await rm(unfinished, { force: true });
  try {
    await receive(await request(release.file, ask), unfinished, tellPercent);
    if ((await digestOf(unfinished)) !== release.sha512) throw new Error("sha512 checksum mismatch");
    await rename(unfinished, target);
  } catch (error) {
    await rm(unfinished, { force: true }).catch(() => {});
    throw error;
  }
  const others = (await readdir(folder)).filter((name) => name !== release.name);
  await Promise.all(others.map((name) => rm(join(folder, name), { force: true }).catch(() => {})));
  return target;
}

async function receive(answer: Response, path: string, tellPercent: (percent: number) => void): Promise<void> {
  const total = Number(answer.headers.get("content-length"));
  const reader = answer.body!.getReader();
  const file = await open(path, "wx", 0o600);
  try {
    let received = 0;
    for (let told = 0; ; ) {
      const { done, value } = await inTime(reader.read());
      if (done) break;
      received += value.length;
      if (received > MAX_BYTES) throw new Error("The update is too large.");
      await file.writeFile(value);
      const percent = total > 0 ? Math.min(100, Math.floor((received / total) * 100)) : 0;
      if (percent > told) tellPercent(percent);
      told = percent;
    }
    await file.sync();
  } finally {
    reader.cancel().catch(() => {}); // it may have ended already
    await file.close();
  }
}

function inTime<Result>(work: Promise<Result>): Promise<Result> {
  let timer: NodeJS.Timeout;
  const silence = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error("ETIMEDOUT")), SILENCE_MS);
  });
  return Promise.race([work, silence]).finally(() => clearTimeout(timer));
}

async function digestOf(path: string): Promise<string> {
  const hash = createHash("sha512");
  for await (const part of createReadStream(path)) hash.update(part);
  return hash.digest("base64");
}
