import type { MailController } from './store/record.ts'

/** Tells the style sheets how the mail workspace is laid out. */
export function markPage(mail: MailController): void {
  const { body } = document
  const inMail = mail.isShown
  const marks = {
    'mail-open': inMail && mail.mailOpen,
    'layout-below': mail.readingLayout === 'below',
    'layout-list': mail.readingLayout === 'list',
    'reader-expanded': inMail && mail.readerExpanded && mail.selected !== null,
  }
  for (const [name, on] of Object.entries(marks)) body.classList.toggle(name, on)
  if (body.dataset.density !== mail.density) body.dataset.density = mail.density
}
