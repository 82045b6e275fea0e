/** What is kept of a signing: a page in the document and a record beside it. */
export { type AuditFacts, addAuditPage } from "./auditPage";
export { auditRecord, sha256Text, tokenTime } from "./auditRecord";
