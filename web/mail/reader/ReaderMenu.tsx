/*
 * Builds the popover menu with the complete set of actions for one message, including print,
 * download, reading settings and sender details. Most entries go through one helper that runs the
 * action, closes the menu and gives the focus back to the button that opened it. Entries that
 * depend on optional abilities, such as adding a contact, are left out if the workspace does not
 * provide them.
 */
import type { MailMessage } from '../../api/message.ts'
import { useStore } from '../../lib/use-store.ts'
import type { Action } from '../../ui/action.ts'
import { Icon } from '../../ui/Icon.tsx'
import { useOpenSettings } from '../../ui/open-settings.ts'
import { PopoverMenu } from '../../ui/PopoverMenu.tsx'
import { useWorkspace } from '../../workspace/use-workspace.ts'
import { addSender, type Organize, readerActions } from '../actions.ts'
import { useMail } from '../use-mail.ts'
import { DownloadOriginalButton } from './DownloadOriginalButton.tsx'
import { domainOfAddress } from './image-trust-lists.ts'
import { printMessage } from './print-message.ts'

interface ReaderMenuProps {
  message: MailMessage
  anchor: HTMLElement
  onClose(): void
  onOrganize: Organize
  onSenderDetails(): void
}

/** The menu with more actions for the open message. */
export function ReaderMenu({ message, anchor, onClose, onOrganize, onSenderDetails }: ReaderMenuProps) {
  const mail = useMail()
  const { imageScope: scope, live } = mail
  const actions = readerActions(mail, onOrganize)
  const { reply, forward, star, read, move, label, tag } = actions
  // These moves are left out when they are not allowed. The other actions stay in the menu as
  // disabled entries.
  const moveActions = [actions.junk, actions.inbox, actions.drafts].filter(({ allowed }) => allowed)
  const openSettings = useOpenSettings()
  // Undefined if contacts cannot be added here, and then the last entry is not rendered.
  const addContact = useStore(useWorkspace().commands, (state) => state.addContact)

  // The popover calls this too and may ask for the focus to return. Scrolling is prevented, so the
  // reading position stays where it is.
  const close = (returnFocus = false) => {
    onClose()
    if (returnFocus) anchor.focus({ preventScroll: true })
  }
  // The label doubles as the React key, so two entries of the mapped list must not have the same
  // label.
  const item = ({ icon, label, run, allowed }: Pick<Action, 'icon' | 'label' | 'run' | 'allowed'>) => (
    <button
      key={label}
      type="button"
      disabled={!allowed}
      onClick={() => {
        // The action runs before the menu closes, so the focus ends on the anchor even if the
        // action moved it synchronously.
        run()
        close(true)
      }}
    >
      <Icon name={icon} />
      {label}
    </button>
  )
  // Opens the settings with the current image scope and the domain of the sender, or an empty text
  // if the address has no domain.
  const readingSettings = () => openSettings?.('reading', { scope, domain: domainOfAddress(message.email) ?? '' })
  const senderDetails = () => {
    // No focus return here, because it would pull the focus back to the menu button while the
    // details open.
    close()
    onSenderDetails()
  }
  return (
    <PopoverMenu anchor={anchor} onClose={close}>
      <DownloadOriginalButton key={message.id} id={message.id} />
      {item({ icon: 'file-text', label: 'Print', allowed: true, run: () => printMessage(message) })}
      {[reply, ...(live ? [actions['reply-all']] : []), forward, star, read, ...moveActions, move, label, tag].map(
        (action) => item({ ...action, allowed: action.allowed && !mail.actionBusy }),
      )}
      {openSettings && item({ icon: 'settings-2', label: 'Reading settings', allowed: true, run: readingSettings })}
      <button type="button" onClick={senderDetails}>
        <Icon name="contact-round" />
        View sender details
      </button>
      {addContact && item({ ...addSender(message, addContact), allowed: true })}
    </PopoverMenu>
  )
}
