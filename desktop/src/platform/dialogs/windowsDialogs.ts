/*
 * Shows each dialog by running one fixed PowerShell script that draws it with Windows Forms. A
 * method packs its options into an object whose dialog field picks the branch of the script, and
 * the shared helper sends it as JSON and decodes the list that comes back. Choosers get paths and
 * message boxes get a button number. An empty list means that nothing was chosen, and each method
 * turns it into its own form of cancelling: an empty list, null or the cancelling button.
 */
import { homedir } from "node:os";
import { win32 } from "node:path";
import type { Dialogs, FileFilter } from "../desktopHost";
import type { RunTool } from "../system/helperPrograms";
import { encodeCommand, powerShellPath, READ_GIVEN } from "../system/powerShell";

/**
 * Shows one of the system's dialogs. The options come as JSON over the input, never as a part of the script; the answer
 * goes back as JSON in letters that every code page has.
 */
const SCRIPT = `
$ErrorActionPreference = "Stop"
Add-Type -AssemblyName System.Windows.Forms, System.Drawing
[Windows.Forms.Application]::EnableVisualStyles()
${READ_GIVEN}
$ask = $given | ConvertFrom-Json
$front = New-Object Windows.Forms.Form -Property @{ TopMost = $true }
function Choose($dialog) {
  if ($dialog.ShowDialog($front) -ne "OK") { return @() }
  if ($ask.dialog -eq "folder") { return @($dialog.SelectedPath) }
  return @($dialog.FileNames)
}
function Press {
  $box = New-Object Windows.Forms.Form -Property @{
    Text = $ask.title; TopMost = $true; StartPosition = "CenterScreen"; FormBorderStyle = "FixedDialog"
    MaximizeBox = $false; MinimizeBox = $false; AutoSize = $true; AutoSizeMode = "GrowAndShrink"; Padding = 14
    Font = [Drawing.SystemFonts]::MessageBoxFont
  }
  $rows = New-Object Windows.Forms.FlowLayoutPanel -Property @{ FlowDirection = "TopDown"; AutoSize = $true }
  $size = New-Object Drawing.Size 460, 0
  $label = New-Object Windows.Forms.Label -Property @{
    Text = $ask.text; AutoSize = $true; MaximumSize = $size; UseMnemonic = $false
  }
  $bar = New-Object Windows.Forms.FlowLayoutPanel -Property @{ AutoSize = $true; Anchor = "Right" }
  $script:pressed = $ask.cancelButton
  for ($index = 0; $index -lt $ask.buttons.Count; $index++) {
    $button = New-Object Windows.Forms.Button -Property @{
      Text = $ask.buttons[$index]; Tag = $index; AutoSize = $true; UseMnemonic = $false
    }
    $button.Add_Click({ $script:pressed = $this.Tag; $box.Close() })
    $bar.Controls.Add($button)
    if ($index -eq $ask.defaultButton) { $box.AcceptButton = $button; $box.ActiveControl = $button }
    if ($index -eq $ask.cancelButton) { $box.CancelButton = $button }
  }
  $rows.Controls.AddRange(@($label, $bar))
  $box.Controls.Add($rows)
  [void]$box.ShowDialog()
  return $script:pressed
}
$answer = switch ($ask.dialog) {
  "message" { Press }
  "open" {
    Choose (New-Object Windows.Forms.OpenFileDialog -Property @{
      Title = $ask.title; InitialDirectory = $ask.folder; Filter = $ask.filter; Multiselect = $ask.multiple
    })
  }
  "save" {
    Choose (New-Object Windows.Forms.SaveFileDialog -Property @{
      Title = $ask.title; InitialDirectory = $ask.folder; FileName = $ask.name; Filter = $ask.filter
      OverwritePrompt = $true
    })
  }
  "folder" {
    Choose (New-Object Windows.Forms.FolderBrowserDialog -Property @{
      Description = $ask.title; SelectedPath = $ask.folder; ShowNewFolderButton = $ask.mayCreate
    })
  }
}
$json = ConvertTo-Json -Compress -InputObject @($answer)
[Console]::Out.Write([Convert]::ToBase64String([Text.Encoding]::UTF8.GetBytes($json)))
`;

/**
 * The script is encoded once, when the module loads, and is the same for every dialog, since
 * whatever varies goes over the input. Encoding also spares its quotes and line breaks from
 * command-line parsing. Windows Forms dialogs need the single-threaded apartment that -STA gives.
 */
const ARGUMENTS = ["-NoProfile", "-STA", "-WindowStyle", "Hidden", "-EncodedCommand", encodeCommand(SCRIPT)];

/** The native dialogs of Windows. */
export function windowsDialogs(run: RunTool, powerShell = powerShellPath()): Dialogs {
  /** The paths that were chosen, or the number of the button; nothing when the dialog was cancelled. */
  async function show<Answer>(options: object, until?: AbortSignal): Promise<Answer[]> {
    const { code, output } = await run(powerShell, ARGUMENTS, toAscii(JSON.stringify(options)), until);
    // This must come before the exit code is looked at: a dialog taken away by its signal counts
    // as cancelled, whatever code the run ended with, and must not throw.
    if (until?.aborted) return [];
    // A cancelled chooser is no failure to the script, so another code means that the dialog
    // itself went wrong, and the caller gets an error instead of a cancel.
    if (code !== 0) throw new Error("Windows could not show a dialog.");
    const answers = JSON.parse(Buffer.from(output, "base64").toString("utf8")) as (Answer | null)[];
    // Only null is dropped. A test for truth would also lose 0, the number of the first button.
    return answers.filter((answer) => answer !== null);
  }
  return {
    async showMessage({ title, message, detail, buttons, until, ...chosen }) {
      const { defaultButton = 0, cancelButton = buttons.length - 1 } = chosen;
      const text = [message, detail].filter(Boolean).join("\n\n");
      const options = { dialog: "message", title, text, buttons, defaultButton, cancelButton };
      const [pressed] = await show<number>(options, until);
      // Closing the box without pressing a button already gives the cancelling number, because the
      // script starts from it. This fallback serves the empty list, such as after an abort.
      return pressed ?? cancelButton;
    },
    openFiles: ({ title, folder = homedir(), filters, multiple = false }) =>
      show({ dialog: "open", title, folder, filter: filterOf(filters), multiple }),
    async saveFile({ title, path, filters }) {
      // The save dialog takes the folder and the name apart: "C:\plans\a.pdf" gives "C:\plans" and
      // "a.pdf". The win32 functions split at backslashes on whatever system this runs.
      const [folder, name] = [win32.dirname(path), win32.basename(path)];
      return (await show<string>({ dialog: "save", title, folder, name, filter: filterOf(filters) }))[0] ?? null;
    },
    async chooseFolder({ title, folder = homedir(), mayCreate = false }) {
      return (await show<string>({ dialog: "folder", title, folder, mayCreate }))[0] ?? null;
    },
  };
}

/** Such as "PDF drawings|*.pdf". */
function filterOf(filters: readonly FileFilter[]): string {
  // Windows Forms reads labels and patterns in turn, with a bar between them all and semicolons
  // within a pattern: "Drawings" with pdf and dwg, followed by "Text" with txt, gives
  // "Drawings|*.pdf;*.dwg|Text|*.txt".
  return filters
    .map(({ name, extensions }) => `${name}|${extensions.map((extension) => `*.${extension}`).join(";")}`)
    .join("|");
}

/** The console reads its input in the system's own code page. */
function toAscii(json: string): string {
  return json.replace(/[^ -~]/g, (letter) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, "0")}`);
}
