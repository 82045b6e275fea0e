/*
 * Checks how the application finds out whether it opens PDF files, and how it makes itself the
 * default. The first tests hand a fake system with fixed tool output to the functions. The later
 * ones run small shell scripts as the system tools, named through environment settings, and the
 * last goes through the page's channel in a whole shell.
 */
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { startTestShell } from "../startup/testShell";
import { type DefaultPdfSystem, isDefaultPdfApp, makeDefaultPdfApp, NOTHING_CHANGED } from "./defaultPdfApp";
import { findSystemTool, runSystemTool } from "./systemTools";

/** Answers each tool with this output; null makes it fail. */
function system(platform: NodeJS.Platform, output: string | null, isPortable = false) {
  const run = vi.fn(async () => output ?? Promise.reject(new Error("code 1")));
  const open = vi.fn(async (_url: string) => {});
  const enterDesktop = vi.fn(async () => {});
  return { platform, isPortable, run, open, enterDesktop } satisfies DefaultPdfSystem;
}

const choice = (value: string) => `\r\nHKEY_CURRENT_USER\\...\\UserChoice\r\n    ProgId    REG_SZ    ${value}\r\n\r\n`;
// Case doesn't matter, and a program chosen by its file name counts too. On Linux an ending after
// an underscore is accepted, but a longer name such as `quorvel-pdfx` is another application. A
// tool that fails means "not the default", not "unsupported".
test.each([
  ["win32", choice("quorvelpdf.DOCUMENT"), true],
  ["win32", choice("Applications\\Quorvel PDF.exe"), true],
  ["win32", choice("Other.Document"), false],
  ["win32", null, false],
  ["linux", "quorvel-pdf_appimage.desktop\n", true],
  ["linux", "quorvel-pdfx.desktop\n", false],
  ["darwin", "com.Quorvel.pdf\n", true],
  ["darwin", "", false],
] as const)("on %s, %j tells whether PDF files open here: %s", async (platform, output, isDefault) => {
  expect(await isDefaultPdfApp(system(platform, output))).toEqual({ supported: true, isDefault });
});

test("the default is changed as the system allows", async () => {
  const windows = system("win32", choice("Other"));
  // The settings page for this application fails to open once, so the general page of default apps
  // has to be tried next.
  windows.open.mockRejectedValueOnce(new Error());
  expect(await makeDefaultPdfApp(windows)).toEqual({ ok: true, how: "settings", isDefault: false });
  expect(windows.open.mock.calls).toEqual([
    ["ms-settings:defaultapps?registeredAppUser=Quorvel%20PDF"],
    ["ms-settings:defaultapps"],
  ]);
  const linux = system("linux", "quorvel-pdf.desktop");
  expect(await makeDefaultPdfApp(linux)).toEqual({ ok: true, how: "set", isDefault: true });
  expect(linux.run).toHaveBeenCalledWith("xdg-mime", ["default", "quorvel-pdf.desktop", "application/pdf"]);
  expect(await makeDefaultPdfApp(system("darwin", null))).toEqual(NOTHING_CHANGED);
  // The registry output would match, yet a portable copy is refused before any tool is run.
  const portable = system("win32", choice("QuorvelPDF.Document"), true);
  expect(await makeDefaultPdfApp(portable)).toEqual(NOTHING_CHANGED);
  expect(await isDefaultPdfApp(portable)).toEqual({ supported: false, isDefault: false });
  expect(portable.run).not.toHaveBeenCalled();
});

test("system tools are found in the system's folders alone, and kept within bounds", async () => {
  const folder = await mkdtemp(join(tmpdir(), "quorvel-tool-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  const tool = join(folder, "tool");
  // The script prints as many zero bytes as its first argument says and exits with the code in its
  // second, so size and failure can be tested apart.
  await writeFile(tool, '#!/bin/sh\nhead -c "$1" /dev/zero\nexit "$2"\n', { mode: 0o755 });
  const settings = { PATH: folder, QUORVEL_PDF_TOOL_REG_EXE: tool };
  expect(findSystemTool("reg.exe", false, settings)).toBe(tool);
  expect(findSystemTool("reg.exe", true, settings)).toBeNull();
  vi.stubEnv("QUORVEL_PDF_TOOL_XDG_MIME", tool);
  expect(await runSystemTool("xdg-mime", ["9", "0"], false)).toHaveLength(9);
  await expect(runSystemTool("xdg-mime", ["9", "1"], false)).rejects.toThrow();
  // The exit code is 0 here, so it is the 70000 bytes of output that make the call fail.
  await expect(runSystemTool("xdg-mime", ["70000", "0"], false)).rejects.toThrow();
  await expect(runSystemTool("reg.exe", [], true)).rejects.toThrow("reg.exe was not found in a system folder");
  vi.unstubAllEnvs();
});

test("only a click in the window changes the default, and not twice at once", async () => {
  const { host, folder, window } = await startTestShell();
  const [tool, log] = [join(folder, "tool"), join(folder, "log")];
  await writeFile(tool, `#!/bin/sh\necho "$1" >> "${log}"\n`, { mode: 0o755 });
  vi.stubEnv("QUORVEL_PDF_TOOL_XDG_MIME", tool);
  // The shell started as an installed one, but this is read again whenever a tool runs, so the
  // tool named in the environment is now accepted.
  host.packaged = false;
  const make = () => host.ask("desktop:default-pdf-make", []);
  window.isFocused = false;
  expect(await make()).toEqual(NOTHING_CHANGED);
  window.isFocused = true;
  const made = { ok: true, how: "set", isDefault: false };
  // The refused call above did not start the pause, so the first of these goes through. It notes
  // its time before any waiting, and the second comes well within the 2000 ms.
  expect(await Promise.all([make(), make()])).toEqual([made, NOTHING_CHANGED]);
  // One change and one check after it were run. The script prints nothing for the check, which is
  // why `isDefault` is false in the answer.
  expect(await readFile(log, "utf8")).toBe("default\nquery\n");
  expect(host.isInDesktop).toBe(true);
  vi.unstubAllEnvs();
});
