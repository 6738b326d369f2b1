/** What this build has switched on. */
export const FEATURES = {
  /** A personal model that the server trains for the account or a team. */
  vrel: false as boolean,
}
