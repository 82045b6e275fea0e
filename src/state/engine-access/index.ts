// The React hooks stand in ./useEngineAccess, which brings in the component framework.
export { callEngine, currentAdapter, reportEngineFailure, setCurrentAdapter, storeInFront } from "./adapterAccess";
export { applyToolToEngine, goTo } from "./engineCommands";
export * from "./hooks/adapterHooks";
export * from "./hooks/commandHooks";
export * from "./hooks/interfaceHooks";
export type { MarkupAdapter } from "./markupAdapter";
export { MARKUP_DATA_KEYS } from "./markupDataKeys";
export type * from "./operations";
export { type PageActions, pageActions, setPageActions } from "./pageActions";
export {
  answerPassword,
  askForPassword,
  needsPasswordText,
  type PasswordRequest,
  pendingPassword,
} from "./passwordPrompt";
export {
  isGuardedDownload,
  SESSION_REFUSALS,
  type SessionAction,
  type SessionPermissions,
  sessionAllows,
  sessionRefuses,
  setSessionNotice,
  setSessionPermissions,
} from "./sessionPermissions";
