import { downloadBlob } from "@app/drawings/exporting/downloads";
import type { ReportFormat, SessionServerApi } from "../protocol/SessionServerApi";

const REPORTS: Readonly<Record<ReportFormat, { readonly ending: string; readonly type: string }>> = {
  html: { ending: "report.html", type: "text/html" },
  csv: { ending: "markups.csv", type: "text/csv" },
  attendees: { ending: "attendees.csv", type: "text/csv" },
};

/** Saves what the server tells of a session. Names that aren't fit for files are for the browser to mend. */
export async function saveSessionReport(
  api: SessionServerApi,
  session: string,
  format: ReportFormat,
  name: string,
): Promise<void> {
  const report = await api.report(session, format);
  const { ending, type } = REPORTS[format];
  downloadBlob(report, `${name} ${ending}`, type, null);
}
