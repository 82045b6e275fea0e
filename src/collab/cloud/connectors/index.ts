export { connectAccount, connectorOf, disconnectAccount, importRevitSheets } from "./accounts";
export { type CloudConnector, type CloudEntry, HttpError } from "./cloudConnector";
