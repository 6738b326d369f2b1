/** What the server says to whoever asks for something on behalf of a team in which they no longer are. */
export const NOT_IN_TEAM = "You are not a member of that team, or it is suspended."
