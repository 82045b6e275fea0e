import { askWorker } from "../inWorker";
import type { ChangeReport } from "./changeLines";
import type { ReportSheet } from "./changeReportPdf";

export interface ReportRequest {
  readonly report: ChangeReport;
  readonly sheets: readonly ReportSheet[];
}

/** The report as a PDF. Drawings can be large: the page answers while it is made. */
export function buildReportPdf(request: ReportRequest): Promise<Uint8Array> {
  return askWorker({
    createWorker: () =>
      new Worker(new URL("./reportWorker.ts", import.meta.url), { type: "module", name: "quorvel-change-report" }),
    request,
    async workHere({ report, sheets }) {
      const { buildChangeReport } = await import("./changeReportPdf");
      return buildChangeReport(report, sheets);
    },
  });
}
