/** What went wrong, where it happened; nothing while all is well. */
export const Failure = ({ children }: { children: string | null | undefined }) =>
  children ? (
    <p role="alert" className="wrap-anywhere text-bad leading-normal">
      {children}
    </p>
  ) : null
