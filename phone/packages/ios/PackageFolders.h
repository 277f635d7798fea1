#import <Foundation/Foundation.h>

/** What to answer: a part of a file, or nothing but the headers. */
@interface PackageAnswer : NSObject {
    NSInteger _status;
    NSDictionary<NSString *, NSString *> *_headers;
    NSString *_file;
    unsigned long long _start;
    unsigned long long _length;
}

@property (nonatomic) NSInteger status;
@property (nonatomic, copy) NSDictionary<NSString *, NSString *> *headers;
@property (nonatomic, copy) NSString *file;
@property (nonatomic) unsigned long long start;
@property (nonatomic) unsigned long long length;

@end

/**
 * Answers for the files of packages, each out of its own folders. It knows nothing of the web view, so that it can be
 * tested anywhere.
 */
@interface PackageFolders : NSObject {
    NSString *_storage;
    NSString *_own;
    NSString *_application;
    NSMutableDictionary<NSString *, NSDictionary<NSString *, NSString *> *> *_packages;
}

/**
 * @param own Holds the files that come with the application.
 * @param application Its origin. Nothing else may show a package in a frame.
 */
- (instancetype)initWithStorage:(NSString *)storage own:(NSString *)own application:(NSString *)application;

/**
 * @param name Of the package on the host.
 * @param folders As `PackageFolders` in `src/platform/packages/places.ts`. The package's own may be a single page.
 * @return NO when one lies elsewhere.
 */
- (BOOL)openHost:(NSString *)host name:(NSString *)name folders:(NSDictionary<NSString *, NSString *> *)folders;

/**
 * @param path As it stands in the address.
 * @param range As the web view sends it.
 */
- (PackageAnswer *)answerHost:(NSString *)host path:(NSString *)path range:(NSString *)range;

@end
