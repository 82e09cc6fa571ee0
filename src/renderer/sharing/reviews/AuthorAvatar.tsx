/*
 * Finds the author of a comment by user id in the `authors` store of the review and passes the
 * picture to `Avatar`. Without a comment or a known author, the picture is null.
 */
import { useStore } from 'zustand';
import type { BoardReviewComment } from '../../../shared/channels/boardReview.ts';
import { Avatar, type AvatarProps } from '../../ui/index.ts';
import type { BoardReview } from './boardReview.ts';

interface AuthorAvatarProps extends Omit<AvatarProps, 'picture'> {
  review: BoardReview;
  comment: BoardReviewComment | undefined;
}

/** The profile picture of the author of a comment. */
export function AuthorAvatar({ review, comment, ...avatar }: AuthorAvatarProps) {
  const author = useStore(review.authors, (authors) => authors.get(comment?.authorUserId ?? ''));
  return <Avatar {...avatar} picture={author?.picture ?? null} />;
}
