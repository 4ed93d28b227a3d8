import type { MailController } from './store/mail-controller.ts'

/** Sets the classes on the `body` that describe the layout of the mail section to the style sheets. */
export function setLayoutClasses(mail: MailController): void {
  const { body } = document
  const inMail = mail.isShown
  const classes = {
    'mail-open': inMail && mail.mailOpen,
    'layout-below': mail.readingLayout === 'below',
    'layout-list': mail.readingLayout === 'list',
    'reader-expanded': inMail && mail.readerExpanded && mail.selected !== null,
  }
  for (const [name, on] of Object.entries(classes)) body.classList.toggle(name, on)
  if (body.dataset.density !== mail.density) body.dataset.density = mail.density
}
