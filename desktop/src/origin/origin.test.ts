/*
 * Checks how app addresses map to files under the web root, and what the guards let a page do:
 * read the clipboard, navigate, open links and download. The pure rules are called directly with
 * tables of cases. The guards are installed on a FakeHost first, and the test then plays the
 * page's part through calls such as answerPage, allowNavigation and placeDownload.
 */
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { FakeHost } from "../platform/fakeHost";
import { allowPermission, CONTENT_SECURITY_POLICY, resolveAppFile } from "./appOrigin";
import { guardContents, lockDownSession, serveWebRoot } from "./guards";

// In the fourth row the first %2e%2e leaves the folder a and the second has nothing left to climb,
// so the result stays inside /web. A port makes another origin, even port 80.
test.each([
  ["app://quorvel", "/web/index.html"],
  ["app://quorvel/", "/web/index.html"],
  ["app://quorvel/samples/a%20b.pdf?x#y", "/web/samples/a b.pdf"],
  ["app://quorvel/a/%2e%2e/%2e%2e/main.js", "/web/main.js"],
  ["app://quorvel/a%00.js", null],
  ["app://quorvel/%zz", null],
  ["app://quorvel:80/a.js", null],
  ["app://other/a.js", null],
  ["http://quorvel/a.js", null],
  ["no address", null],
])("%s names %s", (url, file) => expect(resolveAppFile("/web", url)).toBe(file));

test("files come with the content policy, everything else is not found", async () => {
  const root = await mkdtemp(join(tmpdir(), "origin-"));
  // The upper-case ending shows that the content type is found whatever the case of the file's
  // name.
  await writeFile(join(root, "MAIN.JS"), "1");
  const host = new FakeHost(root);
  serveWebRoot(host, root);
  expect(await host.answerPage("app://quorvel/MAIN.JS")).toMatchObject({
    status: 200,
    headers: {
      "content-type": "text/javascript; charset=utf-8",
      "content-security-policy": CONTENT_SECURITY_POLICY,
      "x-content-type-options": "nosniff",
    },
  });
  // The empty name stands for index.html, which this root doesn't have, so it is not found either.
  for (const name of ["gone.js", ""]) {
    expect(await host.answerPage(`app://quorvel/${name}`)).toEqual({ status: 404, headers: {}, body: "Not found" });
  }
  await rm(root, { recursive: true });
});

test("a build under an open window takes nothing of the program away", async () => {
  const root = await mkdtemp(join(tmpdir(), "origin-"));
  await mkdir(join(root, "assets"));
  for (const name of ["index.html", "assets/panel.js"]) await writeFile(join(root, name), "old");
  const host = new FakeHost(root);
  const holdProgram = serveWebRoot(host, root);
  // Has to finish before the files below are removed and overwritten: the answers must still be
  // "old" afterwards.
  await holdProgram();
  await rm(join(root, "assets"), { recursive: true });
  await writeFile(join(root, "index.html"), "new");
  for (const [name, kept] of [
    ["", undefined],
    ["assets/panel.js", "max-age=31536000, immutable"],
  ] as const) {
    // The start page comes without cache-control, while a file under assets may be kept for 365
    // days, which is 31536000 seconds.
    const { body, headers } = await host.answerPage(`app://quorvel/${name}`);
    expect([String(body), headers["cache-control"]]).toEqual(["old", kept]);
  }
  await rm(root, { recursive: true });
});

/**
 * Allowed as it stands, so each refusal below comes from the one field that its row changes.
 */
const question = { permission: "clipboard-read", ownWindow: true, mainFrame: true, origin: "app://quorvel" };
test.each([
  [{}, true],
  [{ origin: "app://quorvel/index.html", embeddingOrigin: "app://quorvel" }, true],
  [{ embeddingOrigin: "https://example.com" }, false],
  [{ origin: "" }, false],
  [{ permission: "geolocation" }, false],
  [{ ownWindow: false }, false],
  [{ mainFrame: false }, false],
])("the clipboard, asked for with %j: %s", (change, isAllowed) => {
  expect(allowPermission({ ...question, ...change })).toBe(isAllowed);
});

test("a page stays at home, and each link out is handed on once", async () => {
  const host = new FakeHost("/data");
  const { contents } = await host.createWindow({ title: "" } as never);
  guardContents(host, contents);
  const goes = (kind: "navigation" | "window", url: string) => contents.allowNavigation({ kind, url });
  expect(goes("navigation", "app://quorvel/index.html")).toBe(true);
  // The same address that passes as a navigation is refused as a new window.
  expect(goes("window", "app://quorvel/index.html")).toBe(false);
  expect(goes("navigation", "mailto:a@example.com")).toBe(false);
  expect(goes("navigation", "ftp://example.com/")).toBe(false);
  expect(goes("window", "https://example.com/")).toBe(false);
  // The ftp link is missing here: it is refused without being handed on.
  expect(host.openedLinks).toEqual(["mailto:a@example.com", "https://example.com/"]);
});

test("downloads go where the last one went, and the page hears of one that nobody wanted", async () => {
  const host = new FakeHost("/data");
  const { contents } = await host.createWindow({ title: "" } as never);
  lockDownSession(host, { contents, send: (...message) => contents.send(...message) }, async () => "/plans");
  // Used up in order: the first download gets a path, the second is cancelled.
  host.dialogs.answers.push("/site/summary.pdf", null);
  expect(await host.placeDownload("summary.pdf")).toBe("/site/summary.pdf");
  expect(host.dialogs.shown.at(-1)).toMatchObject({ path: join("/plans", "summary.pdf") });
  expect(await host.placeDownload("list.csv")).toBeNull();
  // The folder of the first saved file now takes precedence over "/plans".
  expect(host.dialogs.shown.at(-1)).toMatchObject({ path: join("/site", "list.csv") });
  expect(contents.received).toEqual([["desktop:not-saved", "list.csv"]]);
});
