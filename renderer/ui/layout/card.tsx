// What lies on a page: one thing in a card, or several alike in one list.
import type { ComponentProps } from 'react'

/** A card's edge and ground, for one that arranges itself. */
export const CARD = 'rounded-box border border-line bg-card'

/** A card that is one button. */
export const PRESSABLE_CARD = `${CARD} text-left transition-colors enabled:hover:border-line-hover enabled:hover:bg-hover`

type CardTag = 'div' | 'section' | 'article' | 'li' | 'form'

type CardProps<Tag extends CardTag> = { as?: Tag } & ComponentProps<Tag>

export function Card<Tag extends CardTag = 'div'>({ as, className = '', ...props }: CardProps<Tag>) {
  const Element: string = as ?? 'div'
  return <Element {...props} className={`${CARD} flex flex-col gap-2 p-4 ${className}`} />
}

/** Rows with a line between them; nothing while there are none. */
export const CardList = (props: Omit<ComponentProps<'ul'>, 'className'>) => (
  <ul {...props} className={`${CARD} divide-y divide-line overflow-clip empty:hidden`} />
)
