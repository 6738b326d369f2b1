/**
 * Lets the clocks of this process show the computer's time zone as it is now, which changes on a journey. Node.js keeps the
 * one of its start until this variable is written, also where it was not set.
 */
export function readTimeZoneAgain(): void {
  const { TZ } = process.env
  if (TZ === undefined) delete process.env.TZ
  else process.env.TZ = TZ
}
