export { checkTimestampToken, type TimestampCheck } from "./checkTimestampToken";
export { requestTimestamp, TimestampError, type TimestampFetch } from "./requestTimestamp";
