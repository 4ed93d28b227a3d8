import type { MailtoFields } from '../safe-html/mailto.ts'

/**
 * What workspaces do for each other. Who can do one of these puts it in the workspace's table while it can, and who
 * needs it takes it from there: `useStore(handOvers, ({ write }) => write)`, absent while nobody offers it.
 */
export interface HandOvers {
  /** Opens the composer on a new message. */
  write(fields?: Partial<MailtoFields>): void
  /** The same with a file. Throws when another message is being written. */
  writeWithFile(file: File, subject: string, body: string): void
}
