/*
 * Renders the account's tags as a tree in the sidebar. The whole section folds through a stored
 * preference, while single branches fold through separate state inside the tree. TagNavigation
 * chooses which tags are visible and passes them down; a click on a row reports its keyword back,
 * which opens the editor popover until that keyword is cleared again.
 */
import { useEffect, useState } from 'react'
import type { TagDefinition } from '../../../shared/mail/organizing.ts'
import { writeStored } from '../../lib/browser-storage.ts'
import { CLASS } from '../../ui/class-names.ts'
import { Icon } from '../../ui/Icon.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { NavigationHeading } from '../../ui/NavigationHeading.tsx'
import { oneOf, storedPreference, useStoredPreference } from '../../ui/stored-preference.ts'
import { useScopedState } from '../../ui/use-scoped-state.ts'
import { TagEditorPopover } from '../dialogs.ts'
import { visibleTreeRows } from '../tree-rows.ts'
import { useMail } from '../use-mail.ts'
import { tagColorStyle } from './tag-colors.ts'
import { flattenTagTree } from './tag-list.ts'
import { useAccountTags, useListedTagScope } from './use-tags.ts'
import './tag-dot.css'

const INDENT = 14
/**
 * Deeper tags are indented like level 6, so a tag at depth 8 gets 6 * 14 = 84 pixels. This leaves
 * room for names in deeply nested trees.
 */
const MAX_INDENTED_DEPTH = 6

/**
 * The section counts as folded when the value is '1'.
 */
const collapsedPreference = storedPreference<'0' | '1'>('tavro.tag-navigation.collapsed.v2', oneOf(['0', '1'], '0'))
const TAG_NAVIGATION_HIDDEN_KEY = 'tavro.tag-navigation.hidden'

/** The account's tags in the sidebar. */
export function TagNavigation() {
  const scope = useListedTagScope()
  const filter = useMail((mail) => mail.searchCriteria.keyword)
  const editTags = useMail((mail) => mail.editTags)
  const { tags } = useAccountTags(scope)
  const collapsed = useStoredPreference(collapsedPreference) === '1'
  // Undefined while the popover is closed. The popover's key contains the scope and this keyword,
  // so switching to another tag or account remounts it, and its name, color and starting revision
  // are taken afresh.
  const [editedKeyword, setEditedKeyword] = useState<string>()
  // The void operator discards the result of writeStored, because React expects an effect to
  // return either nothing or a cleanup function.
  useEffect(() => void writeStored(TAG_NAVIGATION_HIDDEN_KEY, null), [])

  // The tag that the message list is filtered by stays visible even if it is hidden or the section
  // is folded, so the user can still see the active filter.
  const visibleTags = tags.filter(({ hidden, keyword }) => keyword === filter || (!hidden && !collapsed))
  // Tags that the user hid are left out, because expanding the section wouldn't show them. With
  // five tags, one of them hidden, the folded section counts 4.
  const hiddenCount = collapsed ? tags.filter(({ hidden }) => !hidden).length : 0
  return (
    <>
      <NavigationHeading
        name="tags"
        open={!collapsed}
        title={
          hiddenCount > 0
            ? `${hiddenCount} ${hiddenCount === 1 ? 'tag' : 'tags'} hidden. Expand to show them.`
            : undefined
        }
        badge={hiddenCount > 0 && <span className="count">{hiddenCount}</span>}
        onToggle={() => collapsedPreference.write(collapsed ? '0' : '1')}
      >
        <IconButton name="plus" label="Manage message tags" onClick={() => editTags()} />
      </NavigationHeading>
      <TagTree scope={scope} tags={visibleTags} filter={filter} onEdit={setEditedKeyword} />
      {!collapsed && tags.length === 0 && (
        <p className="nav-note">Create a tag, or open tagged mail to discover existing tags.</p>
      )}
      {editedKeyword && (
        <TagEditorPopover
          key={`${scope} ${editedKeyword}`}
          scope={scope}
          keyword={editedKeyword}
          onClose={() => setEditedKeyword(undefined)}
        />
      )}
    </>
  )
}

interface TagTreeProps {
  scope: string
  tags: TagDefinition[]
  /** The keyword that the message list is filtered by. */
  filter?: string
  onEdit(keyword: string): void
}

function TagTree({ scope, tags, filter, onEdit }: TagTreeProps) {
  // Holds the keywords of folded branches, not of open ones, so a newly created parent tag starts
  // out open.
  const [collapsed, setCollapsed] = useScopedState<string[]>(scope, filter, [])
  const toggle = (keyword: string) =>
    setCollapsed(collapsed.includes(keyword) ? collapsed.filter((other) => other !== keyword) : [...collapsed, keyword])

  // The tree is flattened into rows with a depth first. The callback then tells which rows are
  // folded, so that the rows below them can be left out.
  return visibleTreeRows(flattenTagTree(tags), ({ tag }) => collapsed.includes(tag.keyword)).map(
    ({ tag: { keyword, name, color }, depth, hasChildren }) => {
      const open = !collapsed.includes(keyword)
      // Marks the tag that filters the message list. Clicking a row doesn't select it but opens
      // the editor, where the filter can be set.
      const selected = keyword === filter
      return (
        <div
          key={keyword}
          className="nav-row"
          style={{ paddingInlineStart: Math.min(depth, MAX_INDENTED_DEPTH) * INDENT }}
        >
          {hasChildren && (
            <button
              type="button"
              className="nav-fold"
              aria-label={`${open ? 'Collapse' : 'Expand'} tag ${name}`}
              aria-expanded={open}
              onClick={() => toggle(keyword)}
            >
              <Icon name={open ? 'chevron-down' : 'chevron-right'} />
            </button>
          )}
          <button
            type="button"
            className={selected ? `${CLASS.navigationItem} ${CLASS.selected}` : CLASS.navigationItem}
            aria-current={selected || undefined}
            title={`Edit ${name}`}
            onClick={() => onEdit(keyword)}
          >
            <i className="tag-dot" style={tagColorStyle(color) as object} />
            <span dir="auto">{name}</span>
          </button>
        </div>
      )
    },
  )
}
