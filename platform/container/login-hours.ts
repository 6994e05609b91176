/**
 * Outside the hours and networks that the office allows, the login server refuses a technician as if the session had ended for
 * good. In truth the session works again when they are back within them.
 */
export function isOutsideLoginHours({ error_description = "" }: { error_description?: string }): boolean {
  return /restricted|login hours/i.test(error_description);
}
