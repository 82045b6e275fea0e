/*
 * Prints pages of a local site in a real Chromium and checks the PDF, the error sentences and what
 * the page managed to reach. The served page tries what is forbidden and puts each success into
 * the path of its last request, so the site's list of paths is the evidence. `start` gives each
 * test its own folder, site and printer, and its limits replace the printer's defaults so that
 * failures come soon.
 */
import { existsSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { WebPageRequest } from "@quorvel/core/bridge/shell";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { openHiddenPage } from "../platform/browser/hiddenPage";
import { findProgram } from "../platform/system/helperPrograms";
import { WebPagePrinter } from "./printWebPage";

/**
 * Without one of these the whole suite is skipped, which is why `browser!` can be relied on inside
 * it.
 */
const browser = findProgram("chromium", "chromium-browser", "google-chrome");

/** Tries what a page mustn't reach, then asks for /done with what it got. */
const CURIOUS = `<!doctype html><title>${"T".repeat(300)}</title><h1>Hello</h1><img src="/until-done"><script>
  const reached = [];
  const attempt = (name, work) => work.then(() => reached.push(name), () => {});
  const inWorker = new Worker(URL.createObjectURL(new Blob([
    "fetch('http://169.254.169.254/').then(() => postMessage('worker'), () => postMessage(''))"])));
  const all = [
    attempt("metadata", fetch("http://169.254.169.254/")),
    attempt("file", fetch("file:///etc/passwd")),
    attempt("place", new Promise((yes, no) => navigator.geolocation.getCurrentPosition(yes, no))),
    new Promise((done) => { inWorker.onmessage = ({ data }) => { if (data) reached.push(data); done() } }),
  ];
  if (open("/popup")) reached.push("popup");
  if (window.quorvelDesktop) reached.push("bridge");
  alert("wait for me");
  Promise.all(all).then(() => fetch("/done/" + reached));
</script>`;

async function startSite() {
  const asked: string[] = [];
  // Does nothing until the image is asked for, then ends that one pending response.
  let release = () => {};
  const server = createServer(({ url = "" }, response) => {
    asked.push(url);
    if (url === "/until-done") {
      release = () => response.end(); // the page counts as loaded only then
      return;
    }
    // The page asks for this after its attempts have settled. Ending the image only now keeps the
    // page loading until then, so it can't be printed before the attempts are over.
    if (url.startsWith("/done")) release();
    // The first address passes the check and only the target of the redirect is refused, so this
    // tests requests that come after the first.
    if (url === "/away") return void response.writeHead(302, { location: "http://169.254.169.254/" }).end();
    response.setHeader("content-type", "text/html");
    response.end(url === "/busy" ? "<script>for (;;);</script>" : CURIOUS);
  });
  await new Promise<void>((done) => void server.listen(0, "127.0.0.1", done));
  // `close` only stops new connections. Those still held, such as an image never released, have to
  // be ended as well.
  onTestFinished(() => {
    server.close();
    server.closeAllConnections();
  });
  return { address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, asked };
}

describe.skipIf(!browser)("a web page as a PDF (needs Chromium)", () => {
  async function start(limits = {}) {
    const folder = await mkdtemp(join(tmpdir(), "quorvel-web-"));
    onTestFinished(() => rm(folder, { recursive: true, force: true }));
    const profile = join(folder, "profile");
    const host = {
      openHiddenPage: (options: Parameters<typeof openHiddenPage>[2]) => openHiddenPage(browser!, profile, options),
    };
    const printer = new WebPagePrinter(host, undefined, limits);
    const print = (url: string) => {
      const request: WebPageRequest = { url, size: "A3", landscape: true, margin: "none", backgrounds: true };
      return printer.print(request);
    };
    return { print, profile, ...(await startSite()) };
  }

  test("is printed, and reaches nothing that it mustn't", async () => {
    const { print, profile, address, asked } = await start();
    // The first call marks the printer as busy before it awaits anything, so the second is turned
    // away however fast the first one is.
    const [result, second] = await Promise.all([print(`${address}/`), print(`${address}/`)]);
    expect(second).toEqual({ ok: false, error: "A web page is already being read. Try again in a moment." });
    if (!result.ok) throw new Error(result.error);
    // The title has 300 letters, of which 200 are kept.
    expect(result).toMatchObject({ title: "T".repeat(200), url: `${address}/` });
    const pdf = Buffer.from(result.bytes).toString("latin1");
    expect(pdf).toMatch(/^%PDF-/);
    // PDF sizes are in points, 72 to the inch: 16.54 × 72 is about 1191 and 11.69 × 72 about 842,
    // with the long side first.
    expect(pdf).toMatch(/MediaBox \[0 0 119\d(\.\d+)? 84\d/); // A3, lying
    // Whole paths are compared, so `/done/metadata` would not match: nothing may stand behind the
    // last slash.
    expect(asked).toContain("/done/");
    expect(asked).not.toContain("/popup");
    expect(existsSync(profile)).toBe(false);
  }, 30_000);

  test("that leads away, hangs, or grows too large ends in a sentence", async () => {
    // A failure without a code of its own is logged, as `/away` is here; this keeps it out of the
    // test's output.
    const log = vi.spyOn(console, "error").mockReturnValue();
    // `/busy` never finishes loading and runs into the 2.5 seconds. `/` loads in time, but its PDF
    // is larger than 1000 bytes.
    const { print, profile, address } = await start({ loadMs: 2500, pdfBytes: 1000 });
    const errors = [];
    // One after the other, since pages printed side by side would be answered as busy.
    for (const path of ["/away", "/busy", "/"]) errors.push(await print(address + path));
    const sentences = [
      "The page could not be loaded.",
      "The page took too long to load.",
      "The page is too large to turn into a PDF.",
    ];
    expect(errors).toEqual(sentences.map((error) => ({ ok: false, error })));
    expect(existsSync(profile)).toBe(false);
    log.mockRestore();
  }, 40_000);
});
