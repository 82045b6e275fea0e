import type { BrowserProcess } from "./browserProcess";

export interface BrowserPage {
  sessionId: string;
  targetId: string;
}

interface TargetInfo {
  targetId: string;
  url: string;
}

/** The browser's developer tools are a page of their own. */
function isDeveloperTools({ url }: TargetInfo): boolean {
  return url.startsWith("devtools://");
}

/** Waits for the page that the browser starts with, and closes every further one at once. Fails if the browser ends. */
export async function attachFirstPage(browser: BrowserProcess): Promise<BrowserPage> {
  const first = new Promise<BrowserPage>((resolve) => {
    let hasPage = false;
    browser.listen(({ method, params }) => {
      if (method !== "Target.attachedToTarget") return;
      const { targetId, type } = params.targetInfo as { targetId: string; type: string };
      if (type !== "page") return; // a frame or a worker of the page
      if (hasPage)
        browser.send("Target.closeTarget", { targetId }).catch(() => {}); // it closed by itself
      else resolve({ sessionId: params.sessionId as string, targetId });
      hasPage = true;
    });
  });
  await browser.send("Target.setAutoAttach", {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: [{ type: "page", exclude: false }],
  });
  const page = await Promise.race([first, browser.ended.then((reason) => Promise.reject(new Error(reason)))]);
  // New pages wait until they are told to go on. Further commands needn't wait for the answer.
  browser.send("Runtime.runIfWaitingForDebugger", {}, page.sessionId).catch(() => {}); // the browser ends, as `ended` tells
  return page;
}

export async function toggleDeveloperTools(browser: BrowserProcess, { targetId }: BrowserPage): Promise<void> {
  const { targetInfos } = await browser.send<{ targetInfos: TargetInfo[] }>("Target.getTargets");
  const open = targetInfos.find(isDeveloperTools);
  if (open) await browser.send("Target.closeTarget", { targetId: open.targetId });
  else await browser.send("Target.openDevTools", { targetId });
}
