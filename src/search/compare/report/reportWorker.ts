/*
 * Answers report requests with the bytes of the PDF, naming their buffer alongside.
 */
import { answerRequests } from "../inWorker";
import type { ReportRequest } from "./buildReport";
import { buildChangeReport } from "./changeReportPdf";

answerRequests(
  ({ report, sheets }: ReportRequest) => buildChangeReport(report, sheets),
  (bytes) => [bytes.buffer],
);
