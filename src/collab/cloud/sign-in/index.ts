// The page that services send people back to stands in ./oauth.html.
export { oauthEndpoints, type ServiceValues } from "./oauthEndpoints";
export { signInWithOAuth } from "./signInWithOAuth";
export { exchangeOAuthCode, isOAuthTokens, type OAuthTokens, refreshOAuthToken } from "./tokens";
