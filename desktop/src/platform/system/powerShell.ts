import { win32 } from "node:path";

/** The system's own one, never another that a search path or the working folder holds. */
export function powerShellPath(settings: NodeJS.ProcessEnv = process.env): string {
  const system = settings.SystemRoot || "C:\\Windows";
  return win32.join(system, "System32", "WindowsPowerShell", "v1.0", "powershell.exe");
}

/** The form in which PowerShell takes a whole script as an argument. */
export function encodeCommand(script: string): string {
  return Buffer.from(script, "utf16le").toString("base64");
}

/** What PowerShell takes to run a script that nobody sees. */
export function hiddenScript(script: string): string[] {
  return ["-NoProfile", "-NonInteractive", "-WindowStyle", "Hidden", "-EncodedCommand", encodeCommand(script)];
}

/**
 * Puts the one line that a script is given over its input into $given. PowerShell may have read the input already, and
 * hands it on as $input then.
 */
export const READ_GIVEN = `$given = @($input) -join ''
if (-not $given) { $given = [Console]::In.ReadToEnd() }`;
