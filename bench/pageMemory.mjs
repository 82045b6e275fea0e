import { execFileSync } from "node:child_process";
import { setTimeout as pause } from "node:timers/promises";

const MB = 1e6;

/** Freed memory goes back to the system a moment later. */
const SETTLE_MS = 1000;

/**
 * Gives a page the function `pageMemory`, which collects the garbage of all its threads and tells, in MB, what its
 * process takes and how much of that scripts hold.
 */
export async function offerPageMemory(browser, page) {
  const session = await page.context().newCDPSession(page);
  const workers = new Set();
  const answers = new Map();
  session.on("Target.attachedToTarget", ({ sessionId }) => workers.add(sessionId));
  session.on("Target.detachedFromTarget", ({ sessionId }) => workers.delete(sessionId));
  session.on("Target.receivedMessageFromTarget", ({ message }) => {
    const { id, result } = JSON.parse(message);
    answers.get(id)?.(result);
  });
  await session.send("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: false, flatten: false });

  let lastId = 0;
  const ask = (sessionId, method) =>
    new Promise((resolve, reject) => {
      const id = ++lastId;
      answers.set(id, resolve);
      session.send("Target.sendMessageToTarget", { sessionId, message: JSON.stringify({ id, method }) }).catch(reject);
    });
  const everywhere = (method) =>
    Promise.all([session.send(method), ...[...workers].map((worker) => ask(worker, method))]);

  await page.exposeFunction("pageMemory", async () => {
    await everywhere("HeapProfiler.collectGarbage");
    await pause(SETTLE_MS);
    const heaps = await everywhere("Runtime.getHeapUsage");
    const held = heaps.reduce((sum, { usedSize, backingStorageSize }) => sum + usedSize + backingStorageSize, 0);
    return { process: await processMemory(browser), held: held / MB };
  });
}

/** Of the largest process that shows pages. */
async function processMemory(browser) {
  const session = await browser.newBrowserCDPSession();
  const { processInfo } = await session.send("SystemInfo.getProcessInfo");
  await session.detach();
  const ids = processInfo.filter(({ type }) => type === "renderer").map(({ id }) => id);
  const sizes = execFileSync("ps", ["-o", "rss=", "-p", ids.join()], { encoding: "utf8" });
  return (Math.max(...sizes.trim().split("\n").map(Number)) * 1024) / MB;
}
