/*
 * Gives the interface its icons, all taking the same lucide props. Most are library drawings
 * wrapped by `drawn`, while `Icon` repeats the same defaults for shapes drawn here, which reach it
 * as children. Both spread the caller's props after size-independent defaults such as stroke
 * width, so a caller can override them. Names mostly follow the use in the interface, so a drawing
 * can be swapped here without touching the places that show it.
 */
import {
  Archive,
  ArrowDown,
  ArrowUp,
  Bell,
  Calendar,
  Check,
  ChevronDown,
  ChevronLeft,
  ChevronRight,
  ChevronsUpDown,
  Clock,
  ExternalLink,
  File,
  FileText,
  Folder,
  History,
  Image,
  Info,
  type LucideIcon,
  type LucideProps,
  MessageCircle,
  Monitor,
  Palette,
  PanelLeft,
  Paperclip,
  Pause,
  Play,
  Plug,
  Plus,
  RefreshCw,
  Search,
  Send,
  Settings,
  Shield,
  Star,
  Sun,
  Terminal,
  TriangleAlert,
  Users,
  X,
} from 'lucide-react'

/** Every icon is a line drawing in the text's colour, 16 pixels wide unless its place says otherwise. */
const drawn = (Drawing: LucideIcon) =>
  function NamedIcon(props: LucideProps) {
    // The order matters: `size={20}` replaces the 16 and keeps the stroke. Being hidden from
    // screen readers by default, an icon that stands alone in a button needs a name on that
    // button.
    return <Drawing size={16} strokeWidth={1.8} aria-hidden {...props} />
  }

/** For a drawing of our own, on a square of 24 units. */
export const Icon = ({ size = 16, ...props }: LucideProps) => (
  <svg
    width={size}
    height={size}
    viewBox="0 0 24 24"
    fill="none"
    stroke="currentColor"
    strokeWidth={1.8}
    strokeLinecap="round"
    strokeLinejoin="round"
    aria-hidden
    {...props}
  />
)

/**
 * Made once, as the module loads: calling `drawn` during a render would give React a new component
 * type each time, and it would mount the icon afresh.
 */
export const PlusIcon = drawn(Plus)
export const CloseIcon = drawn(X)
export const CheckIcon = drawn(Check)
export const ChevronDownIcon = drawn(ChevronDown)
export const ChevronRightIcon = drawn(ChevronRight)
export const ChevronLeftIcon = drawn(ChevronLeft)
/** On a button that shows one of several things and leads to the others. */
export const SwitchIcon = drawn(ChevronsUpDown)
export const ArrowUpIcon = drawn(ArrowUp)
export const ArrowDownIcon = drawn(ArrowDown)
export const FolderIcon = drawn(Folder)
export const SettingsIcon = drawn(Settings)
export const MemoryIcon = drawn(FileText)
export const HistoryIcon = drawn(History)
export const ShieldIcon = drawn(Shield)
export const FileIcon = drawn(File)
export const ImageIcon = drawn(Image)
export const SendIcon = drawn(Send)
export const SidebarIcon = drawn(PanelLeft)
export const PaperclipIcon = drawn(Paperclip)
export const SkillsIcon = drawn(Star)
export const ClockIcon = drawn(Clock)
export const PlugIcon = drawn(Plug)
export const PaletteIcon = drawn(Palette)
export const ChatIcon = drawn(MessageCircle)
export const TerminalIcon = drawn(Terminal)
export const SunIcon = drawn(Sun)
export const PlayIcon = drawn(Play)
export const PauseIcon = drawn(Pause)
export const CalendarIcon = drawn(Calendar)
export const BellIcon = drawn(Bell)
export const HelpersIcon = drawn(Users)
export const MonitorIcon = drawn(Monitor)
export const RefreshIcon = drawn(RefreshCw)
export const SearchIcon = drawn(Search)
export const ArchiveIcon = drawn(Archive)
export const WarningIcon = drawn(TriangleAlert)
export const InfoIcon = drawn(Info)
export const ExternalIcon = drawn(ExternalLink)

/**
 * The square runs from 7 to 17, so its middle is at 12, that of the 24 unit box. It sets its own
 * fill because `Icon` has none.
 */
export const StopIcon = (props: LucideProps) => (
  <Icon {...props}>
    <rect x="7" y="7" width="10" height="10" rx="1.5" fill="currentColor" stroke="none" />
  </Icon>
)

/**
 * Three dots 7 units apart around the middle at 12. With no stroke, the radius of 1.4 is their
 * full size.
 */
export const MoreIcon = (props: LucideProps) => (
  <Icon {...props}>
    {[5, 12, 19].map(x => (
      <circle key={x} cx={x} cy="12" r="1.4" fill="currentColor" stroke="none" />
    ))}
  </Icon>
)

/** A companion at home: a dot within a ring that comes round to itself. */
export const PresenceIcon = (props: LucideProps) => (
  <Icon {...props}>
    <circle cx="12" cy="12" r="3" />
    <path d="M12 3a9 9 0 1 1-6.4 2.7M2.6 5.7h3v3" />
  </Icon>
)
