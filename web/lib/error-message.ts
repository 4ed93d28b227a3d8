/** What a failure says to the user; the fallback when it says nothing. */
export function errorMessage(error: unknown, fallback: string): string {
  return (error instanceof Error && error.message) || fallback
}
