/*
 * Defines the context menu of events and the tools below the list of calendars. Each action
 * combines its label with an `allowed` flag, computed from the calendar's current state when the
 * list is built, so the lists must be built again after that state changes. Most actions do their
 * work by opening a dialog through the calendar store, which shows one at a time.
 */
import type { EventSummary } from '../../shared/calendar/calendar.ts'
import { copyText } from '../lib/copy-text.ts'
import { type Action, menuItems } from '../ui/action.ts'
import type { ContextMenuAction } from '../ui/context-menu.ts'
import type { Calendar } from './calendar-store.ts'
import { isBirthdayEvent, isSubscribedEvent, isVirtualCalendarId } from './virtual-calendars.ts'

/** The context menu of an event. */
export function eventContextMenu(calendar: Calendar, event: EventSummary): ContextMenuAction[] {
  // Subscribed events and birthdays don't come from the user's own calendars. They return early
  // with a single entry, so editing, forwarding and the other actions aren't offered for them.
  if (isSubscribedEvent(event)) return [detailsAction('Subscribed event details', calendar, event)]
  if (isBirthdayEvent(event)) return [detailsAction('Birthday details', calendar, event)]
  return menuItems(eventActions(calendar, event))
}

/**
 * Opens the event dialog without a preselected action, as `openEvent` does everywhere.
 */
function detailsAction(label: string, calendar: Calendar, event: EventSummary): ContextMenuAction {
  return { label, run: () => calendar.openEvent(event) }
}

/**
 * Returns all actions, including those that aren't allowed. Those are marked with `allowed:
 * false`.
 */
function eventActions(calendar: Calendar, event: EventSummary): Action[] {
  const { commands, notices } = calendar.workspace
  const copyTitle = async () => {
    const isCopied = await copyText(event.title, notices.notify, 'Could not copy the event title.')
    if (isCopied) notices.notify('Event title copied.')
  }
  return [
    {
      id: 'edit',
      label: 'Edit event',
      icon: 'pen-line',
      group: 'edit',
      allowed: calendar.canEdit(event),
      // The event details decide whether a meeting organized by someone else can be edited.
      run: () =>
        calendar.openDialog(event.isOrigin ? { kind: 'edit-event', event } : { kind: 'event', event, action: 'edit' }),
    },
    {
      id: 'forward',
      label: 'Forward by email',
      icon: 'forward',
      group: 'communicate',
      allowed: commands.state.composeWithFile !== undefined,
      // `action` tells the event dialog what to start with. Forwarding requires the workspace to
      // offer `composeWithFile`.
      run: () => calendar.openDialog({ kind: 'event', event, action: 'forward' }),
    },
    {
      id: 'reminders',
      label: 'Change reminders',
      icon: 'bell',
      group: 'organize',
      allowed: calendar.canChangeReminders(event),
      // Has its own permission: a user who may only update private properties can change reminders
      // without being able to edit the event.
      run: () => calendar.openDialog({ kind: 'event-reminders', event }),
    },
    {
      id: 'download',
      label: 'Download event',
      icon: 'download',
      group: 'share',
      allowed: true,
      run: () => calendar.openDialog({ kind: 'event', event, action: 'download' }),
    },
    {
      id: 'copy-title',
      label: 'Copy event title',
      icon: 'copy',
      group: 'clipboard',
      allowed: true,
      run: copyTitle,
    },
  ]
}

/** The tools below the list of calendars. */
export function calendarTools(calendar: Calendar): Action[] {
  // The conditions differ on purpose of each tool: some need a feature of the source, others the
  // right to write.
  return [
    {
      id: 'subscriptions',
      label: 'Subscriptions',
      icon: 'rss',
      group: 'other',
      allowed: calendar.source?.feeds !== undefined,
      run: () => calendar.openDialog({ kind: 'subscriptions' }),
    },
    {
      id: 'birthdays',
      label: 'Birthdays',
      icon: 'gift',
      group: 'other',
      allowed: calendar.birthdays.contacts !== undefined,
      // Depends on a contacts source, not on whether birthdays are enabled, since the dialog loads
      // its own list.
      run: () => calendar.openDialog({ kind: 'birthdays' }),
    },
    {
      id: 'manage',
      label: 'Manage calendars',
      icon: 'settings-2',
      group: 'other',
      allowed: calendar.canWriteAccount,
      // Needs only a writable account. Importing also needs a writable calendar, and is
      // unavailable while a virtual calendar is selected.
      run: () => calendar.openDialog({ kind: 'manage-calendars' }),
    },
    {
      id: 'import',
      label: 'Import calendar',
      icon: 'folder-input',
      group: 'share',
      allowed: calendar.canWriteEvents,
      run: () => calendar.openDialog({ kind: 'import' }),
    },
    {
      id: 'export',
      label: 'Export calendar',
      icon: 'download',
      group: 'share',
      allowed: !isVirtualCalendarId(calendar.state.selection.calendarId),
      // Looks only at the selected calendar, so exporting is possible in read-only accounts too.
      run: () => calendar.openDialog({ kind: 'export' }),
    },
  ]
}
