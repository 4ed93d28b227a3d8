import type { MailMessage } from '../../api/message.ts'
import { Icon, type IconProps } from '../../ui/Icon.tsx'
import { useOpenSettings } from '../../ui/open-settings.ts'
import { PopoverMenu } from '../../ui/PopoverMenu.tsx'
import { useMail } from '../use-mail.ts'
import { DownloadOriginalButton } from './DownloadOriginalButton.tsx'
import { domainOfAddress } from './image-trust-lists.ts'
import { printMessage } from './print-message.ts'
import { type OrganizeMode, useOrganizing, useReaderActions, useReplies, useTagging } from './use-reader-actions.ts'

interface ReaderMenuProps {
  message: MailMessage
  anchor: HTMLElement
  onClose(): void
  onOrganize(mode: OrganizeMode): void
  onSenderDetails(): void
}

/** "More message actions". */
export function ReaderMenu({ message, anchor, onClose, onOrganize, onSenderDetails }: ReaderMenuProps) {
  const { read, star } = useReaderActions()
  const { respond, enabled } = useReplies()
  const live = useMail((mail) => mail.live)
  const organizing = useOrganizing()
  const tagging = useTagging()
  const scope = useMail((mail) => mail.imageScope)
  const openSettings = useOpenSettings()

  const close = (returnFocus = false) => {
    onClose()
    if (returnFocus) anchor.focus({ preventScroll: true })
  }
  const item = (icon: IconProps['name'], label: string, run: () => void, disabled = false) => (
    <button
      type="button"
      disabled={disabled}
      onClick={() => {
        run()
        close(true)
      }}
    >
      <Icon name={icon} />
      {label}
    </button>
  )
  const readingSettings = () => openSettings?.('reading', { scope, domain: domainOfAddress(message.email) ?? '' })
  const senderDetails = () => {
    close()
    onSenderDetails()
  }
  return (
    <PopoverMenu anchor={anchor} onClose={close}>
      <DownloadOriginalButton key={message.id} id={message.id} />
      {item('file-text', 'Print', () => printMessage(message, shownDocument()))}
      {item('reply', 'Reply', () => respond('reply'), !enabled)}
      {live && item('users', 'Reply all', () => respond('reply-all'), !enabled)}
      {item('forward', 'Forward', () => respond('forward'), !enabled)}
      {item('star', star.label, star.run, star.disabled)}
      {item('mail', read.label, read.run, read.disabled)}
      {item('folder-input', organizing.labels.move, () => onOrganize('move'), organizing.disabled)}
      {item('tag', organizing.labels.label, () => onOrganize('label'), organizing.disabled)}
      {item('tags', tagging.label, tagging.run, tagging.disabled)}
      {openSettings && item('settings-2', 'Reading settings', readingSettings)}
      <button type="button" onClick={senderDetails}>
        <Icon name="contact-round" />
        View sender details
      </button>
    </PopoverMenu>
  )
}

/** The text that the message frame was made from: the live document carries its measurements. */
function shownDocument(): string | undefined {
  return document.querySelector<HTMLIFrameElement>('.email-frame-shell > iframe')?.srcdoc
}
