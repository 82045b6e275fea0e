/** Whether certificates were revoked: revocation lists (CRLs) and the answers of revocation servers (OCSP). */
export { checkOcsp, type OcspCheck, type OcspCheckOptions, type OcspProblem } from "./checkOcsp";
export {
  checkResponder,
  fetchCrls,
  fetchOcsp,
  type ResponderCheck,
  type RevocationSources,
} from "./checkResponder";
export { checkRevocation, type ListedRevocation, type RevocationSource } from "./checkRevocation";
export { crlFromDownload, parseCrl, type RevocationList, readCrls } from "./crl";
export { type OcspResponse, ocspRequest, parseOcspResponse, readOcspResponses } from "./ocspMessages";
