import type { MailController } from './store/mail-controller.ts'
import { useMail } from './use-mail.ts'

/** The title of the mail section: the folder or "Search". */
export function MailTitle() {
  return useMail(({ searching, folderName }) => (searching ? 'Search' : folderName))
}

/** The folder or search in the breadcrumbs of the classic layout. */
export function MailBreadcrumb() {
  return useMail(placeName)
}

function placeName({ searching, searchCriteria, searchLocation, folderName }: MailController): string {
  if (!searching) return folderName
  return searchCriteria.mailboxId ? `Search: ${searchLocation}` : 'Search all mail'
}
