/**
 * Outside the hours and networks that the office allows a technician, the login server refuses as if a session were over for
 * good. It goes on when they are back.
 */
export function isOutsideLoginHours({ error_description = "" }: { error_description?: string }): boolean {
  return /restricted|login hours/i.test(error_description);
}
