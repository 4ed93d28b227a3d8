import type { MailController } from './store/record.ts'
import { useMail } from './use-mail.ts'

/** What the mail workspace shows, as the title of the page. */
export function MailTitle() {
  return useMail(({ searching, folderName }) => (searching ? 'Search' : folderName))
}

/** The same in the path at the top of the classic frame. */
export function MailPlace() {
  return useMail(placeName)
}

function placeName({ searching, searchCriteria, searchLocation, folderName }: MailController): string {
  if (!searching) return folderName
  return searchCriteria.mailboxId ? `Search: ${searchLocation}` : 'Search all mail'
}
