/*
 * Starts the page's server in a process of its own below two shells, the outer one in npm's place.
 * It fetches the page and the drawing from the printed address, then kills the outer shell and
 * waits for the server to go.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";

test("a drawing is on offer at one address of this computer, and no longer than npm runs", async () => {
  const folder = await mkdtemp(join(tmpdir(), "serve-page-"));
  const module = join(import.meta.dirname, "servePage.mjs");
  await mkdir(join(folder, "dist", "page"), { recursive: true });
  await writeFile(join(folder, "dist", "page", "index.html"), "the page");
  await writeFile(join(folder, "plan.pdf"), "the plan");
  await writeFile(
    join(folder, "start.mjs"),
    `import { servePage } from ${JSON.stringify(module)}; console.log(await servePage("plan.pdf", ${JSON.stringify(folder)}));`,
  );
  // One shell plays npm, which starts another.
  const npm = spawn("sh", ["-c", `sh -c '"${process.execPath}" start.mjs; true'; true`], {
    cwd: folder,
    env: { ...process.env, npm_lifecycle_event: "start" },
    stdio: ["ignore", "pipe", "inherit"],
  });
  // The address is printed only once the server listens, so the first output also says that it can
  // be asked.
  const [printed] = await once(npm.stdout, "data");
  const address = new URL(String(printed).trim());
  expect(address.hostname).toBe("127.0.0.1");
  expect(await (await fetch(address)).text()).toContain("the page");
  // The query holds the drawing's path alone, which is resolved against the page's address.
  expect(await (await fetch(new URL(address.searchParams.get("drawing")!, address))).text()).toBe("the plan");

  // Only the outer shell dies. The inner one gets another parent, which the server notices when it
  // next compares, once a second.
  npm.kill("SIGKILL");
  const isServed = () => fetch(address).then(Boolean, () => false);
  await vi.waitFor(async () => expect(await isServed()).toBe(false), 20_000);
  await rm(folder, { recursive: true });
}, 30_000);
