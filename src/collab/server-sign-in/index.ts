// The views stand in files of their own: ./SignInPanel and ./SessionServerSettings.
export { askServer, readAnswer, readJsonAnswer, type ServerAnswer, serverBase } from "./serverRequests";
export { authHeaders, currentSignIn, type SignIn, socketAddress, useSignIn } from "./signIns";
