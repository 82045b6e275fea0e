/*
 * Runs the update service against a server made of a plain record of addresses and texts, and
 * tries its helpers on their own. makeUpdates joins the two sides: the fetch it hands over notes
 * each request in `asked`, and each event of the service lands in `told`, so a test can compare
 * what went out with what was reported. A download goes on after check() has resolved, so tests
 * that need its outcome wait for it. The last tests cover version order, feed parsing, the swap of
 * an AppImage, the Windows installer call and the command for a new start.
 */
import { createHash } from "node:crypto";
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { ownStart } from "../system/startAgain";
import { type Installation, replaceAppImage, runInstaller } from "./installRelease";
import { type FlatValues, isNewer, parseFlatYaml } from "./releaseFeed";
import { ReleaseUpdates } from "./releaseUpdates";

/**
 * onTestFinished works only while a test runs, so this can't be called at the top of the file.
 */
function makeFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "quorvel-release-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/**
 * The hash is taken from `content`, not from what the server holds, so a test can announce one
 * file and serve another. The `files:` list is there to be passed over by the parser.
 */
const listingOf = (version: string, content: string, path = `Quorvel PDF-${version}.AppImage`) =>
  `version: ${version}\nfiles:\n  - url: x\npath: ${path}\nsha512: ${createHash("sha512").update(content).digest("base64")}\n`;

/** A server with these files, and what the service tells of it. */
function makeUpdates(files: Record<string, string>, feed: FlatValues = GENERIC) {
  // The inner folder isn't created here, so a test that lists it also shows that the download made
  // it.
  const folder = join(makeFolder(), "updates");
  const asked: [string, HeadersInit | undefined][] = [];
  const install = vi.fn<(installation: Installation) => void>();
  const end = vi.fn();
  const updates = new ReleaseUpdates({
    feed,
    kind: "appimage",
    version: "1.9.0",
    folder,
    install,
    end,
    keepOpen: () => {},
    log: () => {},
    fetch: async (address, options) => {
      // File names are percent-encoded in requests. Decoding lets the keys of `files` keep their
      // plain spaces.
      const url = decodeURIComponent(String(address));
      // Noted before the lookup, so a request that ends in 404 counts too.
      asked.push([url, options?.headers]);
      const body = files[url];
      // A Response built by hand has no content-length of its own. Counting characters gives the
      // right number of bytes only while the bodies are ASCII.
      const headers = { "content-length": String(body?.length) };
      return body === undefined ? new Response("", { status: 404 }) : new Response(body, { headers });
    },
  });
  const told: unknown[] = [];
  const names = ["checking", "none", "available", "progress", "downloaded", "error"] as const;
  for (const name of names) {
    // An error is told as its message, and an event without a detail as its name: "checking" stays
    // "checking", while "available" becomes the version.
    updates.events.on(name, (detail) => told.push(detail instanceof Error ? detail.message : (detail ?? name)));
  }
  return { updates, folder, asked, install, end, told };
}

const SERVER = "https://updates.example/quorvel";
/**
 * The slash at the end has to be dropped when a file name is added, or the requests would miss the
 * keys under SERVER.
 */
const GENERIC: FlatValues = { provider: "generic", url: `${SERVER}/` };

test("a new version is downloaded, checked, and installed when the application ends", async () => {
  const files: Record<string, string> = {
    [`${SERVER}/latest-linux.yml`]: listingOf("1.10.0", "new"),
    [`${SERVER}/Quorvel PDF-1.10.0.AppImage`]: "new",
  };
  const { updates, folder, install, end, told, asked } = makeUpdates(files);
  // Nothing has been downloaded yet, so there is nothing to install.
  expect(updates.finish(null)).toBe(false);
  await updates.check();
  // 100 is the only progress told for this small file, and both versions come from the listing:
  // first as available, then as downloaded.
  await vi.waitFor(() => expect(told).toEqual(["checking", "1.10.0", 100, "1.10.0"]));
  await updates.check();
  expect(asked).toHaveLength(3); // it isn't downloaded again

  // This only remembers `silent` and calls `end`, a mock here. The installation itself waits for
  // finish().
  updates.install({ silent: true, startAgain: true });
  expect(end).toHaveBeenCalledWith(true);
  const next = { program: "quorvel", args: [] };
  expect(updates.finish(next)).toBe(true);
  const update = join(folder, "Quorvel PDF-1.10.0.AppImage");
  expect(install).toHaveBeenCalledWith({ update, silent: true, next });
  expect(readFileSync(update, "utf8")).toBe("new");
  install.mockImplementation(() => {
    throw new Error("read-only");
  });
  expect(updates.finish(next)).toBe(false); // the application starts as it is
});

test("a file that isn't the one that was announced is never kept", async () => {
  const files = {
    [`${SERVER}/latest-linux.yml`]: listingOf("2.0.0", "new"),
    [`${SERVER}/Quorvel PDF-2.0.0.AppImage`]: "other",
  };
  const { updates, folder, told } = makeUpdates(files);
  await updates.check();
  await vi.waitFor(() => expect(told.at(-1)).toBe("sha512 checksum mismatch"));
  // The folder exists but is empty: neither the refused file nor a part of it stays behind.
  expect(readdirSync(folder)).toEqual([]);
  expect(updates.finish(null)).toBe(false);
});

// 1.8.12 is older than 1.9.0 because 8 is compared with 9 before 12 is looked at. The path fails
// since a name must begin with a word character and hold no slash, and the HTML has no line that
// the parser takes.
test.each([
  ["nothing newer", listingOf("1.9.0", ""), "none"],
  ["an older version", listingOf("1.8.12", ""), "none"],
  ["a path out of the folder", listingOf("2.0.0", "", "../../.bashrc"), "can't be read"],
  ["no list", "<html>Sign in</html>", "can't be read"],
])("%s is not downloaded", async (_, listing, end) => {
  const { updates, told, asked } = makeUpdates({ [`${SERVER}/latest-linux.yml`]: listing });
  // An unreadable listing rejects check() instead of emitting "error", so its message is added to
  // `told` by hand to compare all rows alike.
  await updates.check().catch((error: Error) => told.push(error.message));
  expect(told.at(-1)).toContain(end);
  // Only the listing was asked for, never an installer.
  expect(asked).toHaveLength(1);
});

test("nothing is asked without encryption", async () => {
  const { updates, asked } = makeUpdates({}, { provider: "generic", url: "http://updates.example" });
  await expect(updates.check()).rejects.toThrow("HTTPS");
  expect(asked).toEqual([]);
});

test("a private feed is read with its key, and a public one without any", async () => {
  const api = "https://api.github.com/repos/quorvel/pdf/releases/latest";
  const assets = ["latest-linux.yml", "Quorvel PDF-1.0.0.AppImage"].map((name, id) => ({
    name,
    url: `${SERVER}/${id}`,
  }));
  // Version 1.0.0 is older than the running 1.9.0, so the check stops after the listing and
  // exactly two requests remain to compare.
  const files = { [api]: JSON.stringify({ assets }), [`${SERVER}/0`]: listingOf("1.0.0", "") };
  const feed = { provider: "github", owner: "quorvel", repo: "pdf" };
  const hidden = makeUpdates(files, { ...feed, private: true, token: "KEY" });
  await hidden.updates.check();
  expect(hidden.asked).toEqual([
    [api, { authorization: "Bearer KEY" }],
    [`${SERVER}/0`, { authorization: "Bearer KEY", accept: "application/octet-stream" }],
  ]);
  // This server has no files. The 404 is expected, and what counts is the address and the empty
  // headers.
  const open = makeUpdates({}, feed);
  await expect(open.updates.check()).rejects.toThrow("404");
  expect(open.asked).toEqual([["https://github.com/quorvel/pdf/releases/latest/download/latest-linux.yml", {}]]);
});

// A missing part counts as 0, so 1.9 and 1.9.0 are equal and neither is newer. Trial names are
// compared with their digits as numbers, which puts beta.10 after beta.2.
test.each([
  ["1.10.0", "1.9.9", true],
  ["1.9", "1.9.0", false],
  ["2.0.0", "2.0.0-beta.2", true],
  ["2.0.0-beta.10", "2.0.0-beta.2", true],
  ["2.0.0-beta.1", "2.0.0", false],
])("%s comes after %s: %s", (version, other, expected) => {
  expect(isNewer(version, other)).toBe(expected);
});

test("the feed is a list of names and values", () => {
  // The # inside quotes belongs to the value, while the one after `true` starts a comment.
  // `parts:` has no value on its line and is left out along with its item.
  const text = "provider: generic\nurl: 'https://example.com/a#b'\nprivate: true # no\nparts:\n  - a\n";
  expect(parseFlatYaml(text)).toEqual({ provider: "generic", url: "https://example.com/a#b", private: true });
  expect(parseFlatYaml("just words")).toBeNull();
});

test("the new AppImage takes the old one's place and name; one that can't be copied leaves it alone", () => {
  const folder = makeFolder();
  const [update, appImage] = [join(folder, "update"), join(folder, "Quorvel.AppImage")];
  writeFileSync(appImage, "old");
  // The update doesn't exist yet, so copying fails, and the old file must still be whole
  // afterwards.
  expect(() => replaceAppImage({ update, silent: true, next: null }, appImage)).toThrow("ENOENT");
  expect(readFileSync(appImage, "utf8")).toBe("old");
  writeFileSync(update, "new");
  replaceAppImage({ update, silent: true, next: null }, appImage);
  expect(readFileSync(appImage, "utf8")).toBe("new");
  // The update was written without execute permission, yet the AppImage must be executable for
  // user, group and others.
  expect(statSync(appImage).mode & 0o111).toBe(0o111);
  // No temporary file is left, and the update is still there because it was copied, not moved.
  expect(readdirSync(folder).sort()).toEqual(["Quorvel.AppImage", "update"]);
});

test("on Windows the installer gets its paths beside the script, and waits for this process", () => {
  const start = vi.fn();
  // The quote and the semicolon would become part of the script if the path were pasted into its
  // text.
  const [update, next] = ["C:\\a '; calc\\new.exe", { program: "C:\\Quorvel PDF.exe", args: ["C:\\my app\\main.mjs"] }];
  runInstaller({ update, silent: true, next }, start, "powershell.exe");
  const [{ program, args }, settings] = start.mock.calls[0]!;
  expect(program).toBe("powershell.exe");
  // The last argument is the script as Base64 of UTF-16LE, the form PowerShell takes for an
  // encoded command. The paths travel in the settings instead.
  expect(Buffer.from(args.at(-1), "base64").toString("utf16le")).not.toContain("calc");
  expect(settings).toEqual({
    QUORVEL_UPDATE_AFTER: String(process.pid),
    QUORVEL_UPDATE_INSTALLER: update,
    QUORVEL_UPDATE_SWITCHES: "/S",
    QUORVEL_UPDATE_NEXT: next.program,
    QUORVEL_UPDATE_NEXT_ARGUMENTS: '"C:\\my app\\main.mjs"',
  });
});

test("a new start keeps the switches and leaves out the drawings", () => {
  // "--odd name.pdf" begins like a switch but is a drawing, so the dashes alone can't decide what
  // is kept.
  const argv = ["node", "/app/main.mjs", "--disable-gpu", "plan.pdf", "--odd name.pdf"];
  const start = { argv, execArgv: ["--no-warnings"], execPath: "/bin/node", env: {} } as unknown as NodeJS.Process;
  expect(ownStart(start)).toEqual({ program: "/bin/node", args: ["--no-warnings", "/app/main.mjs", "--disable-gpu"] });
  const appImage = { ...start, env: { APPIMAGE: "/opt/Quorvel.AppImage" } } as NodeJS.Process;
  // An AppImage is started by its own path, so Node's switches and the main script drop out.
  expect(ownStart(appImage)).toEqual({ program: "/opt/Quorvel.AppImage", args: ["--disable-gpu"] });
});
