/** Why an operation can't be done. The sentence gets the operation's label put in front. */
export class Refusal extends Error {}
