/** What came of each file of a batch, and how that is told. */
import { countText, formatFileSize } from "@app/model/wording";
import { csvTable } from "@quorvel/annotations/measuring/takeoff/csv";

export interface StepRecord {
  readonly step: string;
  /** Numbers are "used up" by a file that failed, while later files go on behind them. */
  readonly status: "done" | "skipped" | "failed" | "used up";
  readonly note: string;
}

export interface FileRecord {
  readonly name: string;
  readonly outName: string;
  /** In bytes; `after` is that of the result. */
  readonly before: number;
  readonly after: number;
  readonly status: "done" | "failed" | "cancelled";
  readonly steps: readonly StepRecord[];
  /** The input had lost a part, so that pages may be missing from the result. */
  readonly isDamaged?: boolean;
  /** The result, until it is saved. */
  readonly output?: Uint8Array;
  /** What the result is called where it was saved. */
  readonly savedAs?: string;
}

export function batchSummary(records: readonly FileRecord[]): string {
  const count = (status: FileRecord["status"]) => records.filter((record) => record.status === status).length;
  const [cancelled, failed] = [count("cancelled"), count("failed")];
  const damaged = records.filter(({ isDamaged }) => isDamaged).length;
  return [
    `${count("done")} of ${countText(records.length, "file")} finished`,
    ...(cancelled > 0 ? [`${cancelled} not run (cancelled)`] : []),
    ...(failed > 0 ? [`${failed} failed`] : []),
    ...(damaged > 0 ? [`${damaged} damaged: check the result`] : []),
  ].join(", ");
}

export function fileSizeText({ status, before, after }: FileRecord): string {
  return status === "done" ? `${before} to ${after} bytes` : status;
}

interface ReportRow extends Partial<StepRecord> {
  readonly file: FileRecord;
}

export function batchReportCsv(records: readonly FileRecord[]): string {
  const rows = records.flatMap((file): ReportRow[] => {
    return file.steps.length > 0 ? file.steps.map((step) => ({ ...step, file })) : [{ file }];
  });
  return csvTable<ReportRow>(
    [
      ["File", ({ file }) => file.name],
      ["File result", ({ file }) => file.status],
      ["Step", ({ step = "" }) => step],
      ["Step result", ({ status = "" }) => status],
      ["Note", ({ note = "" }) => note],
      ["Size before", ({ file }) => file.before],
      ["Size after", ({ file }) => (file.status === "done" ? file.after : "")],
    ],
    rows,
  );
}

export function batchTextReport(actionName: string, records: readonly FileRecord[]): string {
  const files = records.flatMap(({ name, status, before, after, steps }) => {
    const result = status === "done" ? formatFileSize(after) : "no output";
    return [
      "",
      `${name}: ${status} (${formatFileSize(before)} to ${result})`,
      ...steps.map((step) => `  ${step.step}: ${step.status} - ${step.note}`),
    ];
  });
  return [`Batch action: ${actionName}`, ...files, ""].join("\n");
}
