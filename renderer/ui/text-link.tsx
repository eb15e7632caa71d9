import type { ComponentProps } from 'react'

const LOOK = 'w-fit text-left text-accent underline-offset-2 hover:underline'

/** Words that do something, or with `href` lead to a web page, which opens in the person's browser. */
export const TextLink = ({ href, ...props }: ComponentProps<'button'> & { href?: string }) =>
  href ? (
    <a href={href} target="_blank" rel="noreferrer" className={LOOK}>
      {props.children}
    </a>
  ) : (
    <button type="button" className={LOOK} {...props} />
  )
