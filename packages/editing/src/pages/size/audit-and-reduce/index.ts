export { formatAuditReport } from "./auditReport";
export { type AuditCategory, type AuditRow, auditSpace, type SpaceAudit } from "./auditSpace";
export { REDUCE_STEPS, type ReduceOptions, type ReduceResult, reduceToTarget } from "./reduceToTarget";
