import {
  listNotifications,
  readAllNotifications,
  readNotification,
  readNotificationGroup,
  type Notification
} from '#contract/notifications.ts';
import { statusOf } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { signedInUser } from '#core/tokens.svelte.ts';
import { showDesktopNotice } from './desktop-notices.ts';
import { isDocumentPing, pingFromNotification, rememberDocumentPing } from './document-pings.ts';
import { groupNotifications, timestampOf } from './groups.ts';

type LoadOptions = {
  /** Without the marks of a first load. */
  silent?: boolean;
  /** Keeps the older pages that the user has opened below the newest one. */
  preserveExisting?: boolean;
};

const pageSize = 100;
const focusGap = 5000;
const newsGap = 2500;
/** After a long sleep the user wants the news, not a pile of notices. */
const noticesAtOnce = 3;

/** The signed-in user's notifications, for every part of the page that shows them. */
class NotificationStore {
  /** One entry for each group, newest first. */
  notifications = $state.raw<Notification[]>([]);
  /** Groups that hold something unread. */
  unreadCount = $state(0);
  loading = $state(false);
  loadingMore = $state(false);
  failed = $state(false);
  /** Goes up whenever something has come since the last load: what it tells of has changed too. */
  arrivals = $state(0);
  /** Goes up whenever something was read, here or elsewhere, or has come. The first load is no change. */
  changes = $state(0);
  /** Goes up with each look for news, for screens that look along: by the clock, on return, after a job. */
  looks = $state(0);
  #nextCursor = $state.raw<string | null>(null);

  #owner = '';
  /** When the newest notification came of which the user has been told; unknown before the first load. */
  #newest: number | undefined;
  #lastLoad = 0;
  #shownLoad = 0;
  #marksUnderWay = 0;
  #marksMade = 0;
  /** A load that must be made again once nothing is being marked read any more. */
  #missedLoad: LoadOptions | undefined;
  #timer: ReturnType<typeof setInterval> | undefined;
  #soon: ReturnType<typeof setTimeout> | undefined;
  #lastFocusReload = -Infinity;

  get hasMore() {
    return this.#nextCursor !== null;
  }

  async loadNotifications(limit = pageSize, { silent = false, preserveExisting = false }: LoadOptions = {}) {
    const owner = this.#forgetStranger();
    const load = (this.#lastLoad += 1);
    const marksMade = this.#marksMade;
    if (!silent) {
      this.loading = true;
      this.failed = false;
    }
    try {
      const answer = await apiClient.call(listNotifications, {
        query: { limit },
        skipErrorReportPrompt: silent
      });
      if (owner !== signedInUser() || load < this.#shownLoad) return;
      if (this.#marksUnderWay > 0 || marksMade !== this.#marksMade) {
        // The answer may still call unread what the user has read meanwhile.
        this.#missedLoad ??= { silent: true, preserveExisting };
        return await this.#catchUp();
      }
      this.#shownLoad = load;
      this.failed = false;
      if (this.#newest !== undefined && answer.total_unread !== this.unreadCount) this.changes += 1;
      this.unreadCount = answer.total_unread;
      this.#show(groupNotifications(answer.notifications), answer.next_cursor, preserveExisting);
    } catch (error) {
      if (!silent) this.failed = true;
      console.error('Notifications could not be loaded', error);
    } finally {
      if (load === this.#lastLoad) this.loading = false;
    }
  }

  /** Looks for news; what is shown stays until they come. */
  reload = () => {
    this.looks += 1;
    return this.loadNotifications(pageSize, { silent: true, preserveExisting: true });
  };

  /** Loads older entries until one of the wanted comes or there are no more. */
  async loadMore(isWanted: (notification: Notification) => boolean = () => true) {
    if (this.loadingMore) return;
    this.loadingMore = true;
    try {
      for (let found = false; !found && this.#nextCursor;) {
        const query = { limit: pageSize, cursor: this.#nextCursor };
        const answer = await apiClient.call(listNotifications, { query });
        const known = new Set(this.notifications.map((entry) => entry.group_key));
        const older = answer.notifications.filter((entry) => !known.has(entry.group_key));
        this.notifications = [...this.notifications, ...groupNotifications(older)];
        this.#nextCursor = answer.next_cursor;
        found = older.some(isWanted);
      }
    } finally {
      this.loadingMore = false;
    }
  }

  /** Everybody who opens a notification does this first, and then goes where it leads. */
  openNotification(notification: Notification) {
    if (isDocumentPing(notification)) {
      // The drive marks it read once the document is open.
      rememberDocumentPing(pingFromNotification(notification));
      return;
    }
    const { group_key, notification_ids, company_id, group_unread_count } = notification;
    if (group_unread_count > 0) {
      void this.markNotificationGroupRead(group_key, notification_ids, company_id ?? '');
    }
  }

  async markNotificationRead(id: string | number) {
    const notificationId = String(id);
    this.#showRead((entry) => entry.id === notificationId);
    await this.#mark(() => apiClient.call(readNotification, { params: { notificationId } }));
  }

  async markNotificationGroupRead(groupKey: string, ids: string[] = [], companyId = '') {
    if (!groupKey.trim()) return;
    this.#showRead((entry) => entry.group_key === groupKey);
    await this.#mark(async () => {
      try {
        return await apiClient.call(readNotificationGroup, {
          params: { groupKey },
          query: companyId ? { company_id: companyId } : {}
        });
      } catch (error) {
        const status = statusOf(error);
        if (ids.length === 0 || (status !== 404 && status !== 405)) throw error;
        const single = [...new Set(ids.map(String))];
        await Promise.all(
          single.map((notificationId) => apiClient.call(readNotification, { params: { notificationId } }))
        );
        return undefined;
      }
    });
  }

  async markAllRead() {
    const [newest] = this.notifications;
    if (!newest) return;
    this.#showRead(() => true);
    this.unreadCount = 0;
    await this.#mark(() => apiClient.call(readAllNotifications, { body: { until: newest.occurred_at } }));
  }

  startNotificationPolling(intervalMs = 60_000) {
    this.stopNotificationPolling();
    void this.loadNotifications();
    this.#timer = setInterval(this.reload, intervalMs);
    window.addEventListener('focus', this.#reloadOnReturn);
    document.addEventListener('visibilitychange', this.#reloadOnReturn);
  }

  /** Something is about to happen elsewhere: looks for it within seconds, and not for long. */
  expectNews() {
    clearTimeout(this.#soon);
    const look = (times: number) => {
      void this.reload();
      if (times > 1) this.#soon = setTimeout(() => look(times - 1), newsGap);
    };
    this.#soon = setTimeout(() => look(4), newsGap);
  }

  stopNotificationPolling() {
    clearInterval(this.#timer);
    clearTimeout(this.#soon);
    window.removeEventListener('focus', this.#reloadOnReturn);
    document.removeEventListener('visibilitychange', this.#reloadOnReturn);
  }

  #reloadOnReturn = ({ type }: Event) => {
    if (type === 'visibilitychange' && document.visibilityState !== 'visible') return;
    if (Date.now() - this.#lastFocusReload < focusGap) return;
    this.#lastFocusReload = Date.now();
    void this.reload();
  };

  #show(page: Notification[], nextCursor: string | null, preserveExisting: boolean) {
    this.#announce(page);
    const inPage = new Set(page.map((entry) => entry.group_key));
    const last = page.at(-1);
    const older = this.notifications.filter(
      (entry) => !inPage.has(entry.group_key) && last && timestampOf(entry) < timestampOf(last)
    );
    // Older pages join on only where the new page still touches what was there before, and where nothing of them
    // was read in another window.
    const isJoined = this.notifications.some((entry) => inPage.has(entry.group_key));
    const joined = [...page, ...older];
    const isCurrent = joined.filter((entry) => !entry.is_read).length <= this.unreadCount;
    if (preserveExisting && nextCursor && isJoined && isCurrent && older.length > 0) {
      this.notifications = joined;
      return;
    }
    this.notifications = page;
    this.#nextCursor = nextCursor;
  }

  /** Shows what is new since the last load on the desktop; on the first load nothing is news. */
  #announce(page: Notification[]) {
    const told = this.#newest;
    this.#newest = Math.max(told ?? 0, ...page.map(timestampOf));
    if (told === undefined) return;
    const news = page.filter((entry) => timestampOf(entry) > told);
    if (news.length > 0) this.arrivals += 1;
    const notices = news.filter((entry) => !entry.is_read && entry.desktop_notice);
    for (const entry of notices.slice(0, noticesAtOnce).reverse()) {
      showDesktopNotice(entry, (opened) => this.openNotification(opened));
    }
  }

  #showRead(isMeant: (entry: Notification) => boolean) {
    const unread = this.notifications.filter((entry) => isMeant(entry) && entry.group_unread_count > 0);
    this.unreadCount = Math.max(0, this.unreadCount - unread.length);
    this.notifications = this.notifications.map((entry) =>
      isMeant(entry) ? { ...entry, group_unread_count: 0, is_read: true } : entry
    );
  }

  async #mark(send: () => Promise<{ total_unread: number } | undefined>) {
    this.#marksUnderWay += 1;
    try {
      const total = (await send())?.total_unread ?? -1;
      // While another one is under way, this count doesn't know of it.
      if (total >= 0 && this.#marksUnderWay === 1) this.unreadCount = total;
    } catch {
      this.#missedLoad = { silent: true };
    }
    this.#marksUnderWay -= 1;
    this.#marksMade += 1;
    this.changes += 1;
    await this.#catchUp();
  }

  async #catchUp() {
    const missed = this.#missedLoad;
    if (!missed || this.#marksUnderWay > 0) return;
    this.#missedLoad = undefined;
    await this.loadNotifications(pageSize, missed);
  }

  /** Another user signed in: what the list holds belongs to a stranger. */
  #forgetStranger() {
    const user = signedInUser();
    if (user !== this.#owner) {
      this.#owner = user;
      this.#newest = undefined;
      this.#nextCursor = null;
      this.notifications = [];
      this.unreadCount = 0;
    }
    return user;
  }
}

export const notificationStore = new NotificationStore();
