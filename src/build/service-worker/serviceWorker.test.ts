/*
 * Runs the service worker's functions against a browser made of plain maps, so that installs, new
 * builds and lost networks can be played through in order. Tests change the served files, the open
 * pages and the registration between calls, and the fakes read these anew each time. What is
 * checked is which cache answers, which caches are left and what falls through to the network.
 */
import { expect, test, vi } from "vitest";
import { isKeptOffline } from "./serviceWorkerBuild";
import { answerRequest, installBuild, removeUnusedBuilds, type WorkerScope } from "./shellCache";

const SCOPE = "https://plans.example/";

/** A browser's caches and network: files by address, and the scripts of the pages that are open. */
function browser(served: Record<string, string>) {
  // Cache name, then address, then text. Tests look in here to see which caches are left.
  const stores = new Map<string, Map<string, string>>();
  const openPages: string[] = [];
  const address = (request: RequestInfo | URL) => {
    // Relative addresses count from the scope and queries are dropped, so whatever is stored,
    // served or matched meets under one key.
    return new URL(request instanceof Request ? request.url : String(request), SCOPE).href.replace(/\?.*/, "");
  };
  const fetch = async (request: Request | string) => {
    const text = served[address(request)];
    // As the real fetch does, it rejects with a TypeError without a network; an error status would
    // be an answer.
    if (text === undefined) throw new TypeError("no network");
    return new Response(text);
  };
  const caches = {
    keys: async () => [...stores.keys()],
    delete: async (name: string) => stores.delete(name),
    async open(name: string) {
      const files = stores.get(name) ?? new Map<string, string>();
      stores.set(name, files);
      return {
        async addAll(requests: Request[]) {
          for (const request of requests) files.set(address(request), await (await fetch(request)).text());
        },
        async put(url: string, answer: Response) {
          files.set(address(url), await answer.text());
        },
        async match(request: RequestInfo | URL) {
          const text = files.get(address(request));
          // A new response for each match, because a body can be read only once.
          return text === undefined ? undefined : new Response(text);
        },
      };
    },
  };
  // The names must begin as the page lock in shellCache does, since removeUnusedBuilds cuts that
  // off to get the script's path.
  const locks = { query: async () => ({ held: openPages.map((script) => ({ name: `quorvel-page:${script}` })) }) };
  const registration = { scope: SCOPE, installing: null as unknown };
  const worker = { registration, caches, navigator: { locks }, fetch } as unknown as WorkerScope;
  return { worker, openPages, stores, registration };
}

test("a build's files last as long as a page runs on them, and the new build answers offline", async () => {
  const served: Record<string, string> = { [SCOPE]: "one", [`${SCOPE}assets/a1.js`]: "a1" };
  const { worker, openPages, stores, registration } = browser(served);
  const first = { version: "1", files: ["./", "assets/a1.js"] };
  const second = { version: "2", files: ["./", "assets/a2.js"] };
  await installBuild(worker, first);
  // From here on a page runs on the first build, which keeps that build's cache alive.
  openPages.push("/assets/a1.js");

  delete served[`${SCOPE}assets/a1.js`];
  Object.assign(served, { [SCOPE]: "two", [`${SCOPE}assets/a2.js`]: "a2" });
  registration.installing = "the second build";
  await installBuild(worker, second);
  // No open page uses the second build's cache, so only the installing worker keeps the first one
  // from deleting it.
  await removeUnusedBuilds(worker, first); // another page is opened meanwhile
  registration.installing = null;
  await removeUnusedBuilds(worker, second);
  const ask = async (path: string) => (await answerRequest(worker, second, new Request(SCOPE + path)))?.text();
  // The server has lost a1.js by now; it comes from the first build's cache although the second
  // build answers.
  expect([await ask("assets/a1.js"), await ask("assets/a2.js?v=1")]).toEqual(["a1", "a2"]);

  // Emptied in place, because the fake locks read this same array.
  openPages.length = 0;
  await removeUnusedBuilds(worker, second);
  expect([...stores.keys()]).toEqual(["quorvel-shell-2"]);
  await expect(ask("assets/a1.js")).rejects.toThrow("no network");

  delete served[SCOPE];
  // A plain object, because the Request constructor refuses the mode "navigate".
  const pageLoad = { method: "GET", mode: "navigate", url: `${SCOPE}anywhere` } as Request;
  expect(await (await answerRequest(worker, second, pageLoad))!.text()).toBe("two");
});

test("a server that fails or hangs is no network for the page itself; what it answers otherwise holds", async () => {
  vi.useFakeTimers();
  const build = { version: "1", files: ["./", "oauth.html"] };
  const { worker } = browser({ [SCOPE]: "kept", [`${SCOPE}oauth.html`]: "signed in" });
  await installBuild(worker, build);
  const answeredBy = async (fetch: () => Promise<Response>, url = SCOPE) => {
    const pageLoad = { method: "GET", mode: "navigate", url } as Request;
    // The call comes before the timers run, so that the wait for the server is already set when
    // the clock moves past it.
    const answer = answerRequest({ ...worker, fetch }, build, pageLoad)!;
    await vi.runAllTimersAsync();
    return (await answer).text();
  };
  const says = (text: string, status: number) => async () => new Response(text, { status });
  expect(await answeredBy(says("bad gateway", 502))).toBe("kept");
  // A fetch that never settles: the wait ends first, and the kept page answers.
  expect(await answeredBy(() => new Promise(() => {}))).toBe("kept");
  // The query is cut off before the address is compared, so this return from a sign-in gets
  // oauth.html and not the start page.
  expect(await answeredBy(() => new Promise(() => {}), `${SCOPE}oauth?code=1&state=2`)).toBe("signed in");
  // Below 500 the server's own answer stands, even a refusal.
  expect(await answeredBy(says("sign in", 403))).toBe("sign in");
  vi.useRealTimers();
});

test("a font that was needed once is there without a network, also for the next build", async () => {
  const font = `${SCOPE}fonts/pdf/NotoSansJP-400.ttf`;
  const served: Record<string, string> = { [font]: "letters" };
  const { worker, stores } = browser(served);
  const build = (version: string) => ({ version, files: ["./"] });
  const ask = async (version: string) => (await answerRequest(worker, build(version), new Request(font)))?.text();
  expect(await ask("1")).toBe("letters");
  // The font is stored without the answer waiting for it, so the test has to wait before it takes
  // the network away.
  await vi.waitFor(() => expect(stores.get("quorvel-fonts")?.size).toBe(1));
  delete served[font];
  // Only caches with the prefix of the builds are candidates, so the fonts outlast the change of
  // version.
  await removeUnusedBuilds(worker, build("2"));
  expect(await ask("2")).toBe("letters");
});

test("everything else goes to the network", () => {
  const { worker } = browser({});
  const others = [
    new Request(SCOPE, { method: "POST" }),
    new Request("https://sessions.example/assets/a.js"),
    new Request(`${SCOPE}drawings/plan.pdf`),
  ];
  // Null itself, not a promise of it: the worker has to know at once whether to respond.
  expect(others.map((request) => answerRequest(worker, { version: "1", files: ["./"] }, request))).toEqual([
    null,
    null,
    null,
  ]);
});

test("what is kept", () => {
  const files = [
    ...["index.html", "assets/x.js", "fonts/pdf/Inter-400.ttf", "fonts/cjk/NotoSansCJK-licence.txt", "ocr/core/a.js"],
    "ocr/lang/eng.traineddata.gz",
    ...[
      "samples/plan.pdf",
      "fonts/cjk/NotoSansJP-Regular.otf",
      "fonts/pdf/NotoSansSC-400.ttf",
      "ocr/lang/deu.traineddata.gz",
    ],
  ];
  // The first six are kept. The licence is among them although its path names CJK, because the
  // exclusion asks for the ending of a font file.
  expect(files.filter(isKeptOffline)).toEqual(files.slice(0, 6));
});
